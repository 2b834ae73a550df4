// Lets pages read files that the user has just chosen. Each file can be read once, and their total size is limited.

import { randomUUID } from "node:crypto"
import { open, stat } from "node:fs/promises"
import { basename } from "node:path"
import type { PickedFiles } from "#common/bridge/bridge.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

const MEBIBYTE = 1024 * 1024

export function createPickedFileAuthorizations(budgetBytes = 100 * MEBIBYTE) {
  // Keyed by token. The paths are those not read yet, so the set shrinks with each read.
  const selections = new Map<string, { sender: number; paths: Set<string>; remainingBytes: number }>()
  const tooLarge = () => new Error(nativeT("desktop.picker.error.sizeLimit", { limit: budgetBytes / MEBIBYTE }))

  async function add(sender: number, paths: readonly string[]): Promise<PickedFiles> {
    const describe = async (path: string) => ({ path, name: basename(path), size: (await stat(path)).size })
    const files = await Promise.all(paths.map(describe))
    // The limit applies to one selection as a whole: with 100 MiB, files of 60 and 50 MiB are
    // refused together and no token is issued.
    if (files.reduce((sum, file) => sum + file.size, 0) > budgetBytes) throw tooLarge()
    const token = randomUUID()
    selections.set(token, { sender, paths: new Set(paths), remainingBytes: budgetBytes })
    return { token, files }
  }

  async function read(sender: number, token: string, path: string) {
    const selection = selections.get(token)
    // The path is removed before the file is opened, so a failed read uses it up too, and of two
    // concurrent reads of one path only the first passes.
    if (selection?.sender !== sender || !selection.paths.delete(path))
      throw new Error(nativeT("desktop.picker.error.notSelected"))
    // Reads still running keep their own reference to the selection, so its remaining bytes still
    // count.
    if (selection.paths.size === 0) selections.delete(token)

    const file = await open(path)
    try {
      // Measured again on the open file, which may have grown since it was chosen.
      const { size } = await file.stat()
      if (size > selection.remainingBytes) throw tooLarge()
      // Subtracted before the read, so that concurrent reads share the limit.
      selection.remainingBytes -= size
      const bytes = new Uint8Array(size)
      let length = 0
      while (length < size) {
        const { bytesRead } = await file.read(bytes, length, size - length, length)
        // The file has shrunk meanwhile. The copy leaves out the unfilled zeros at the end.
        if (bytesRead === 0) return bytes.buffer.slice(0, length)
        length += bytesRead
      }
      return bytes.buffer
    } finally {
      await file.close()
    }
  }

  function release(sender: number, token: string) {
    if (selections.get(token)?.sender === sender) selections.delete(token)
  }

  return { add, read, release }
}
