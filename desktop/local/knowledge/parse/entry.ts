// The worker thread that parses the library's files.

import { answerReadRequests } from "#common/document/read-requests.ts"
import { parseDocument } from "#desktop/local/knowledge/parse/parse.ts"

answerReadRequests(parseDocument)
