import { expect, test } from "vitest"
import { toCitedWork } from "#renderer/knowledge/cited-work.ts"
import { citationSource } from "#renderer/test/answer.ts"

test("each passage has the words marked for which the agent has found it, but no function words", () => {
  const row = (query: string, content: string, page?: number) => ({
    record: { kb_id: "文献", content, page },
    query
  })
  const rows = [
    row("公园的降温范围", "更小的公园，降温范围\n不足八十米 <b>。", 3),
    row("八十米", "更小的公园，降温范围\n不足八十米 <b>。", 3),
    row("how far is the cooling of a park", "Parks are cool; the park cooled 80 m.", 4),
    row("", "公园的降温")
  ]
  expect(toCitedWork(citationSource({ rows }))?.passages).toEqual([
    { text: "更小的<em>公园</em>，<em>降温范围</em>\n不足<em>八十米</em> &lt;b&gt;。", page: 3 },
    { text: "<em>Parks</em> are <em>cool</em>; the <em>park</em> <em>cooled</em> 80 m.", page: 4 },
    { text: "<em>公园</em>的<em>降温</em>", page: undefined }
  ])
})
