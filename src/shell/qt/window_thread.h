#pragma once

#include <QCoreApplication>
#include <QMetaObject>
#include <QThread>

namespace pexlo {

inline bool on_window_thread()
{
    return QThread::currentThread() == qApp->thread();
}

// Runs `work` on the window thread: at once when called there, later otherwise.
template <class Work>
void post_to_window_thread(Work work)
{
    if (on_window_thread())
        work();
    else
        QMetaObject::invokeMethod(qApp, std::move(work), Qt::QueuedConnection);
}

// Runs `question` on the window thread and waits for its answer.
template <class Question>
auto ask_window_thread(Question question)
{
    if (on_window_thread())
        return question();
    decltype(question()) answer{};
    QMetaObject::invokeMethod(
        qApp, [&] { answer = question(); }, Qt::BlockingQueuedConnection);
    return answer;
}

}
