# What "cmake --install" puts below a prefix. The programs stay off the PATH, since one of them is called "umount"; only
# "quillmere" and "tmutil" get a link in "bin".
set(installed_programs Quillmere CorvaneWidget widgethost timemachine-settings
                       fseventsd backupd tmutil diskutil hdiutil mount_apfs umount)
add_custom_target(installable DEPENDS ${installed_programs} CorvaneResources)

install(TARGETS ${installed_programs} RUNTIME DESTINATION libexec/quillmere)
install(DIRECTORY ${CMAKE_BINARY_DIR}/share/quillmere ${CMAKE_BINARY_DIR}/share/icons DESTINATION share)
install(CODE "set(build [[${CMAKE_BINARY_DIR}]])")
install(CODE [[
    set(prefix "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}")
    file(MAKE_DIRECTORY "${prefix}/bin")
    file(CREATE_LINK ../libexec/quillmere/Quillmere "${prefix}/bin/quillmere" SYMBOLIC)
    file(CREATE_LINK ../libexec/quillmere/tmutil "${prefix}/bin/tmutil" SYMBOLIC)

    # The desktop entries name the programs by absolute path.
    file(GLOB entries RELATIVE "${build}" "${build}/share/applications/*.desktop")
    foreach(entry ${entries})
        file(READ "${build}/${entry}" text)
        string(REPLACE "${build}/bin" "${CMAKE_INSTALL_PREFIX}/libexec/quillmere" text "${text}")
        file(WRITE "${prefix}/${entry}" "${text}")
    endforeach()
]])
