// Writes the files that allow the agent's LaTeX tool to accept its own proposals.

import { randomUUID } from "node:crypto"
import { rm, writeFile } from "node:fs/promises"
import { move } from "#common/node/file-in-use.ts"
import {
  type ApprovalScope as Conversation,
  grantPath,
  modePath,
  readLatexApprovalMode
} from "#desktop/cloud/conversation/approval.ts"

/** The tool looks for its grant immediately after its request is answered, so a minute is enough. */
const LATEX_APPROVAL_TTL = 60_000

/** Marks the conversation as under smart approval. Returns a function that removes the mark. */
export async function enableLatexApprovalMode(authDirectory: string, conversation: Conversation) {
  const path = modePath(authDirectory, conversation)
  const nonce = randomUUID()
  const temporaryPath = `${path}.${nonce}.tmp`
  await writeFile(temporaryPath, JSON.stringify({ pid: process.pid, nonce }), { flag: "wx", mode: 0o600 })
  await move(temporaryPath, path)
  return async () => {
    // Another window may have switched it on again.
    if ((await readLatexApprovalMode(authDirectory, conversation)) === nonce) await rm(path, { force: true })
  }
}

/**
 * Allows one proposal to be accepted. The grant ends when the time is up, the signal aborts or the returned function is
 * called.
 */
export async function grantLatexApproval(authDirectory: string, token: string, signal: AbortSignal) {
  const path = grantPath(authDirectory, token)
  await writeFile(path, "", { flag: "wx", mode: 0o600 })
  const timer = setTimeout(end, LATEX_APPROVAL_TTL).unref()
  signal.addEventListener("abort", end, { once: true })
  if (signal.aborted) await withdraw()

  function withdraw() {
    clearTimeout(timer)
    signal.removeEventListener("abort", end)
    return rm(path, { force: true })
  }
  function end() {
    withdraw().catch((error: unknown) => console.error("A grant for a LaTeX proposal could not be withdrawn", error))
  }
  return withdraw
}
