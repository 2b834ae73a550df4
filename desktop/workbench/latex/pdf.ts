// The newest PDF of a project, whole, for the page to draw.

import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { bytesOf } from "#desktop/cloud/request/stream.ts"

const MAX_BYTES = 32 * 1024 * 1024

/** Nothing for a project that was never compiled. */
export async function compiledPdf(client: QuorvelClient, projectID: string) {
  const preview = await client.latexPreview(projectID)
  if (!preview) return undefined
  const { response, jobID } = preview
  if (!response.body) throw new Error("Invalid PDF response")

  const pdf = await bytesOf(response, MAX_BYTES, "PDF preview exceeds limit")
  if (!isPdf(pdf)) throw new Error("Invalid PDF")
  // A copy: a small buffer is a view of Node's pool, all of which would travel to the page.
  return { bytes: new Uint8Array(pdf), jobID }
}

export const isPdf = (bytes: Buffer) => bytes.toString("latin1", 0, 5) === "%PDF-"
