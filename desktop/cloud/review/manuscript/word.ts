// Hands in a writing document for review, as Markdown.

import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"
import { optionalText, recordOf } from "#common/json.ts"
import { cutText } from "#desktop/cloud/answer.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { documentMarkdown } from "#desktop/cloud/review/manuscript/markdown.ts"
import { MAX_TITLE_LENGTH, type ReviewSource } from "#desktop/cloud/review/manuscript/source.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export const WORD_SOURCE: ReviewSource = { kind: "word", title: "Word", maxVersionLength: 200, readManuscript }

async function readManuscript(cloud: Cloud, { documentID, accountID: userID, sourceVersion }: ManuscriptReviewRecord) {
  const answer = recordOf(await request(cloud, "GET", `/writing/documents/${documentID}`, { userID }))
  const document = recordOf(answer["document"])
  // The checked version and the converted content come from the same answer, so an edit made
  // afterwards can't slip into the file and no second check is needed.
  if (document["id"] !== documentID || document["updated_at"] !== sourceVersion)
    throw new Error("文稿版本已变化，请重新确认后再审稿")
  if (answer["my_role"] !== "owner" && answer["my_role"] !== "editor") throw new Error("没有提交文稿审稿的权限")
  const text = documentMarkdown(document["content_json"])
  // `documentMarkdown` also returns "" for a tree whose type isn't "doc", so such documents end
  // here too.
  if (!text) throw new Error("文稿没有可以提交审稿的文字")
  const title = cutText(optionalText(document["title"])?.trim() || "Word", MAX_TITLE_LENGTH)
  // The title takes the only first-level heading, since headings of the document start at two
  // signs. It is already trimmed and cut, with "Word" in place of a blank one.
  return { title, file: new File([`# ${title}\n\n${text}\n`], "manuscript.md", { type: "text/markdown" }) }
}
