// Opens Office files from before 2007. They contain several streams, like a small file system.

import { find, read } from "cfb"

/** Throws an error with the message "legacy" if the file can't be read, or "password" if it is encrypted. */
export function openOleContainer(bytes: Uint8Array) {
  const container = withOfficeErrors(() => read(bytes, { type: "array" }))
  const stream = (name: string) => {
    const content = find(container, `/${name}`)?.content
    return content && Uint8Array.from(content)
  }
  if (stream("EncryptedPackage")) throw new Error("password")
  return { container, stream }
}

export function withOfficeErrors<Result>(work: () => Result) {
  try {
    return work()
  } catch (error) {
    throwOfficeError(error)
  }
}

/** The readers throw arbitrary errors for damaged files. */
export function throwOfficeError(error: unknown): never {
  if (error instanceof Error && error.message === "password") throw error
  throw new Error("legacy", { cause: error })
}
