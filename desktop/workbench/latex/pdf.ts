// Downloads the newest PDF of a project.

import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { bytesOf } from "#desktop/cloud/request/stream.ts"

const MAX_BYTES = 32 * 1024 * 1024

/** Returns undefined if the project was never compiled. */
export async function compiledPdf(client: QuorvelClient, projectID: string) {
  const preview = await client.latexPreview(projectID)
  if (!preview) return undefined
  const { response, jobID } = preview
  if (!response.body) throw new Error("Invalid PDF response")

  const pdf = await bytesOf(response, MAX_BYTES, "PDF preview exceeds limit")
  if (!isPdf(pdf)) throw new Error("Invalid PDF")
  // Copied, because a small buffer is a view of Node's shared pool, which would be sent to the page as a whole.
  return { bytes: new Uint8Array(pdf), jobID }
}

export const isPdf = (bytes: Buffer) => bytes.toString("latin1", 0, 5) === "%PDF-"
