// The worker thread that reads documents for the agent.

import { answerReadRequests } from "#common/document/read-requests.ts"
import { readDocument } from "#common/document/read.ts"
import { linesOf } from "#server/project/document/lines.ts"

answerReadRequests(async (name, bytes, onPage) =>
  linesOf(name, await readDocument(name, bytes, { withRemarks: true, onPage }))
)
