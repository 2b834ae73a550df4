/**
 * Windows searches for a program first in the working directory, and only then on the search path: a "git.exe" in a
 * project would run as soon as the project is opened. This variable disables that for a process, and for cmd.exe.
 */
export const searchPathOnlyEnvironment = { NoDefaultCurrentDirectoryInExePath: "quorvel" }
