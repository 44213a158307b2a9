# Compiler settings that hold for every target. They are the same everywhere, because the
# precompiled headers are shared.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release)
endif()
# As Debian builds and hardens its packages. With -O3, g++ 12 sees overflows in correct uses of the standard library's
# strings.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG -fstack-protector-strong -D_FORTIFY_SOURCE=2")
add_link_options($<$<CONFIG:Release>:-Wl,-z,relro,-z,now>)
set(TESSEL_SANITIZE "" CACHE STRING "address or thread: build with that sanitizer")

# Position-independent objects go into libraries and programs alike.
add_compile_options(-fPIC -fvisibility=hidden -fvisibility-inlines-hidden -pthread)
add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
add_link_options(-pthread)

if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # A module with unique symbols can never be unloaded.
    add_compile_options(-fno-gnu-unique)
    # g++ 12 raises these inside the standard library's strings, vectors and optionals, for code that is correct.
    add_compile_options(-Wno-maybe-uninitialized -Wno-restrict)
else()
    # These are matters of style, which g++ does not report either.
    add_compile_options(-Wno-overloaded-virtual -Wno-missing-braces -Wno-return-type-c-linkage
                        -Wno-delete-non-abstract-non-virtual-dtor)
endif()

# A missing symbol fails the link and not the loading. Sanitized libraries get the sanitizer's from the program.
if(NOT TESSEL_SANITIZE)
    add_link_options(-Wl,--no-undefined)
endif()

if(TESSEL_SANITIZE STREQUAL "address")
    add_compile_options(-fsanitize=address,undefined -fno-sanitize=function -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
elseif(TESSEL_SANITIZE STREQUAL "thread")
    add_compile_options(-fsanitize=thread -fno-omit-frame-pointer)
    add_link_options(-fsanitize=thread)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    # ccache must be told that precompiled headers do not depend on file times.
    set(launcher env CCACHE_DEPEND=1 CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
    add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,GNU>:-fpch-preprocess>
                        "$<$<COMPILE_LANG_AND_ID:CXX,Clang>:SHELL:-Xclang -fno-pch-timestamp>")
endif()
find_program(LLD ld.lld)
if(LLD)
    add_link_options(-fuse-ld=lld)
endif()
