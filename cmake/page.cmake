# The page (web/) is built by Vite and carried inside the program: one packed file, linked in as it is.
find_program(NODE node REQUIRED)
file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS web/src/* web/public/*)
set(page_folder ${CMAKE_BINARY_DIR}/page)
set(page_pack ${CMAKE_BINARY_DIR}/page.pack)

add_custom_command(OUTPUT ${page_pack}
  COMMAND ${NODE} node_modules/vite/bin/vite.js build --mode program --logLevel warn --emptyOutDir --outDir ${page_folder}
  COMMAND ${NODE} ${CMAKE_SOURCE_DIR}/cmake/pack.mjs ${page_folder} ${page_pack}
  DEPENDS ${page_sources} web/index.html web/vite.config.ts web/package-lock.json cmake/pack.mjs
  WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}/web
  COMMENT "Building the page" VERBATIM)

file(WRITE ${CMAKE_BINARY_DIR}/page.S
"    .section .rodata
    .global pexlo_page_begin, pexlo_page_end
    .balign 16
pexlo_page_begin:
    .incbin \"${page_pack}\"
pexlo_page_end:
    .byte 0
    .section .note.GNU-stack,\"\",@progbits
")
set_source_files_properties(${CMAKE_BINARY_DIR}/page.S PROPERTIES OBJECT_DEPENDS ${page_pack})
set(PAGE_OBJECT ${CMAKE_BINARY_DIR}/page.S)
