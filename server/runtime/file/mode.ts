/** Windows has no permission bits except for "read-only". Access follows from the folder. */
export const hasModes = process.platform !== "win32"
