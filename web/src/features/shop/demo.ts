import type { OfferRow } from "@/bridge";
import { emit, type DemoAnswers } from "@/bridge/demo";

const rows: OfferRow[] = [offer("Moss Harbour", "FREE", 840_000_000), offer("Paper Comet Derby", "PAID", 2_300_000_000)];

function offer(title: string, pricing: string, size: number): OfferRow {
    const slug = title.toLowerCase().replaceAll(" ", "-");
    return { app: slug, slug, title, coverUrl: null, version: "1.2.0", size, pricing, owned: false, installed: null };
}

let installing: string | null = null;

function change(app: string, to: Partial<OfferRow>) {
    const row = rows.find((one) => one.app === app);
    if (!row) throw "rejected:404";
    return Object.assign(row, to);
}

async function install({ app, size, version }: OfferRow) {
    installing = app;
    for (let part = 1; part <= 20 && installing; part++) {
        await new Promise((resolve) => setTimeout(resolve, 200));
        emit("shop:progress", { app, stage: "downloading", done: (size * part) / 20, total: size });
    }
    const error = installing ? null : "said:The installation was stopped.";
    if (!error) change(app, { installed: version });
    installing = null;
    emit("shop:finished", { app, error });
}

export const answers: DemoAnswers = {
    shop_rows: () => rows,
    shop_installing: () => installing,
    shop_take_link: () => null,
    shop_play: () => null,
    shop_stop: () => (installing = null),
    shop_uninstall: ({ app }) => change(app, { installed: null }).size,
    shop_claim({ app }) {
        change(app, { owned: true });
        return null;
    },
    shop_install({ app }) {
        void install(change(app, {}));
        return null;
    },
};
