# cmake -D parts=FILES -D source=FILE -P script_prelude.cmake: puts the functions that scripts find into
# a source file. They share one scope that scripts don't see.
set(text "\"use strict\";\nconst native = global.__native;\ndelete global.__native;\n")
file(WRITE ${source} "extern const char* const kPrelude;\nconst char* const kPrelude =\n")
file(APPEND ${source} "R\"js((function (global) {\n${text})js\"\n")
foreach(part ${parts})
    file(READ ${part} text)
    file(APPEND ${source} "R\"js(${text})js\"\n")
endforeach()
file(APPEND ${source} "R\"js(})(globalThis);)js\";\n")
