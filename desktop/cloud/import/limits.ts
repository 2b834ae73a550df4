// The limits of an import. The error messages state the same numbers.

import { LOCAL_BACKEND } from "#common/product.ts"

export const MEGABYTE = 1024 * 1024

export interface LatexLimits {
  /** The size of the archive from which a LaTeX project is created. */
  zipBytes: number
  /** The total size of a LaTeX source's files. */
  totalBytes: number
}

const CLOUD_LIMITS: LatexLimits = { zipBytes: 50 * MEGABYTE, totalBytes: 200 * MEGABYTE }

/** The local services accept whatever fits on the disk. */
export const latexLimits = ({ backend }: { backend: string }): LatexLimits =>
  backend === LOCAL_BACKEND ? { zipBytes: Infinity, totalBytes: Infinity } : CLOUD_LIMITS

/** The total size of the texts that are read from an archive, to find what they refer to. */
export const textBytes = 200 * MEGABYTE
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
