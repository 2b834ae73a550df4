// The worker thread that reads documents for the agent.

import { answerOrders } from "#common/document/orders.ts"
import { readDocument } from "#common/document/read.ts"
import { linesOf } from "#server/project/document/lines.ts"

answerOrders(async (name, bytes) => linesOf(name, await readDocument(name, bytes, true)))
