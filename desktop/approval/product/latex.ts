// The files by which the agent's LaTeX tool knows that it may accept a proposal by itself.

import { randomUUID } from "node:crypto"
import { rm, writeFile } from "node:fs/promises"
import { move } from "#common/held.ts"
import {
  type ApprovalScope as Conversation,
  grantPath,
  modePath,
  readLatexApprovalMode
} from "#desktop/cloud/conversation/approval.ts"

/** The tool looks for its grant as soon as its request is answered. */
const LATEX_APPROVAL_TTL = 60_000

/** Says that the conversation is under smart approval. Answers what takes that back. */
export async function enableLatexApprovalMode(authDirectory: string, conversation: Conversation) {
  const path = modePath(authDirectory, conversation)
  const nonce = randomUUID()
  const draft = `${path}.${nonce}.tmp`
  await writeFile(draft, JSON.stringify({ pid: process.pid, nonce }), { flag: "wx", mode: 0o600 })
  await move(draft, path)
  return async () => {
    // Another window may have switched it on since.
    if ((await readLatexApprovalMode(authDirectory, conversation)) === nonce) await rm(path, { force: true })
  }
}

/** Lets one proposal be accepted, until the time is up, the signal fires, or the returned function takes it back. */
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
