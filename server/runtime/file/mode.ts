/** Windows knows only whether a file may be written. Who else may read it follows from the folder that it is in. */
export const hasModes = process.platform !== "win32"
