// The files of office programs from before 2007: several streams in one container, as in a small disk.

import { find, read } from "cfb"

/** Fails with the message "legacy" when it can't be read, and "password" when it may not. */
export function openContainer(bytes: Uint8Array) {
  const container = attempt(() => read(bytes, { type: "array" }))
  const stream = (name: string) => {
    const content = find(container, `/${name}`)?.content
    return content && Uint8Array.from(content)
  }
  if (stream("EncryptedPackage")) throw new Error("password")
  return { stream }
}

/** The readers throw whatever they stumble over in a damaged file. */
export function attempt<Result>(work: () => Result) {
  try {
    return work()
  } catch (error) {
    if (error instanceof Error && error.message === "password") throw error
    throw new Error("legacy", { cause: error })
  }
}
