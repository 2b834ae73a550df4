// The worker thread that parses the library's files.

import { answerOrders } from "#common/document/orders.ts"
import { parse } from "#desktop/local/knowledge/parse/parse.ts"

answerOrders(parse)
