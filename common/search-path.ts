/**
 * Windows looks for a program in the folder where it shall run, and only then on the search path: a "git.exe" in a
 * project would run as soon as that is opened. Not so in a process that has this variable, nor in a cmd.exe.
 */
export const onlySearchPath = { NoDefaultCurrentDirectoryInExePath: "quorvel" }
