/** Removes the catalogue's mark for the newest model of a family. */
export const modelName = (name: string) => name.replace("(latest)", "").trim()
