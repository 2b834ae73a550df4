// How much an import may hold. The messages name the same figures.

export const MEGABYTE = 1024 * 1024

/** The archive that a LaTeX project is made from, chosen or built. */
export const zipBytes = 50 * MEGABYTE
/** A LaTeX source's files together. */
export const totalBytes = 200 * MEGABYTE
/** The files of a new LaTeX project. */
export const entryLimit = 2000
/** The files for an existing project, each of which is a request. */
export const existingLimit = 500

/** One writing file. */
export const uploadBytes = 20 * MEGABYTE
export const sheetUnzipBytes = 64 * MEGABYTE
/** A cell takes about as much room in the snapshot as in its XML, so four times `sheetJSONBytes` will not fit. */
export const sheetInputBytes = 8 * MEGABYTE
export const sheetJSONBytes = 2 * MEGABYTE

export const UPLOAD_TIMEOUT_MS = 300_000
