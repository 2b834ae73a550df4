// The limits of an import. The error messages state the same numbers.

export const MEGABYTE = 1024 * 1024

/** The size of the archive from which a LaTeX project is created. */
export const zipBytes = 50 * MEGABYTE
/** The total size of a LaTeX source's files. */
export const totalBytes = 200 * MEGABYTE
/** The number of files in a new LaTeX project. */
export const entryLimit = 2000
/** The number of files for an existing project. It is lower because each file is a request. */
export const existingLimit = 500

/** The size of one writing file. */
export const uploadBytes = 20 * MEGABYTE
export const sheetUnzipBytes = 64 * MEGABYTE
/**
 * A cell takes about as much space in the snapshot as in its XML, so a file of four times `sheetJSONBytes` can't fit.
 */
export const sheetInputBytes = 8 * MEGABYTE
export const sheetJSONBytes = 2 * MEGABYTE

export const UPLOAD_TIMEOUT_MS = 300_000
