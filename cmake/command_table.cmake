# Puts the text of every table into one C++ source: cmake -DTABLES=… -DOUT=… -P command_table.cmake
set(text "")
foreach(table ${TABLES})
  file(READ ${table} content)
  # The compiler limits the length of one literal, so each table is one of its own; neighbours join.
  string(APPEND text "R\"table(${content})table\"\n")
endforeach()
file(WRITE ${OUT} "namespace pexlo {\nextern const char* const command_table_text;\nconst char* const command_table_text =\n${text};\n}\n")
