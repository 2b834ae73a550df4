/** Reads numbers of several bytes. The bytes can be a part of a larger buffer. */
export const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
