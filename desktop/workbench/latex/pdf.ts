// The newest PDF of a project, whole, for the page to draw.

import type { QuorvelClient } from "#desktop/cloud/client.ts"

const MAX_BYTES = 32 * 1024 * 1024
const SIGNATURE = "%PDF-"

export async function compiledPdf(client: QuorvelClient, projectID: string) {
  const { response, jobID } = await client.latexPreview(projectID)
  if (!response.body) throw new Error("Invalid PDF response")

  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body) {
    size += chunk.byteLength
    if (size > MAX_BYTES) throw new Error("PDF preview exceeds limit")
    chunks.push(chunk)
  }
  const pdf = Buffer.concat(chunks)
  if (pdf.toString("latin1", 0, SIGNATURE.length) !== SIGNATURE) throw new Error("Invalid PDF")
  // A copy: a small buffer is a view of Node's pool, all of which would travel to the page.
  return { bytes: new Uint8Array(pdf), jobID }
}
