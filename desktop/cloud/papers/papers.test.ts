import { expect, onTestFinished, test, vi } from "vitest"
import { paperTitleQuery, readPaperQuery } from "#desktop/cloud/papers/query.ts"
import { boundedPaperRows, paperExcerpt, paperSourceResult } from "#desktop/cloud/papers/result.ts"
import { event, serveAgent } from "#test/cloud/agents.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"

const SOURCES = ["crossref", "openalex"]
const QUERY = { query: "图像 检索", sources: SOURCES }
const found = (source: string, ...titles: string[]) =>
  event("tier", { source, results: titles.map((title) => ({ title })) })
const done = (...sources_run: string[]) => event("done", { sources_run })

async function start() {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  return { cloud, client: await signedInClient(cloud), agent: serveAgent(cloud, "/writing/papers/search_external") }
}

test.for<[string, string[], boolean, object[]]>([
  ["all have answered", [found("openalex", "乙"), found("crossref", "甲"), done(...SOURCES)], true, [{}, {}]],
  [
    "one answers twice",
    [found("crossref", "旧"), found("crossref", "甲"), found("openalex"), done(...SOURCES)],
    true,
    [{}, {}]
  ],
  [
    "one never answers",
    [found("crossref", "甲"), done(...SOURCES)],
    false,
    [{}, { items: [], error: "未收到来源结果" }]
  ],
  ["one was not run", [found("crossref", "甲"), found("openalex"), done("crossref")], false, [{}, {}]],
  ["the end never comes", [found("crossref", "甲"), found("openalex"), "event: error\n\n"], false, [{}, {}]],
  ["the search gives up", [event("error", {})], false, Array(2).fill({ error: "论文检索流报告错误，请核对来源状态" })],
  ["an event is no record", ["event: tier\ndata: [1]\n\n"], false, Array(2).fill({ error: "论文检索事件格式异常" })]
])("whether a search is complete when %s", async ([, pieces, completed, sources]) => {
  const { client, agent, cloud } = await start()
  const search = client.searchPapers({ ...QUERY, sources: ["crossref", ...SOURCES] })
  for (const piece of pieces) void agent.send(piece).catch(() => {})
  void agent.end().catch(() => {})
  const answer = await search
  expect(answer).toMatchObject({ completed, sources: SOURCES.map((source, index) => ({ source, ...sources[index] })) })
  if (sources[0] && !("error" in sources[0])) expect(answer.sources[0]?.items).toEqual([{ title: "甲" }])
  expect(cloud.seen("POST", "/writing/papers/search_external")).toMatchObject([{ body: { ...QUERY, limit: 10 } }])
})

test("a public source that can't be reached is reported as failed, beside the results of the others", async () => {
  const { client, agent } = await start()
  const network = fetch
  vi.stubGlobal("fetch", (address: string, init: RequestInit) =>
    new URL(address).protocol === "https:" ? Promise.reject(new Error("离线")) : network(address, init)
  )
  onTestFinished(() => void vi.unstubAllGlobals())
  const search = client.searchPapers({ ...QUERY, sources: ["arxiv", "crossref"] })
  void agent.send(found("crossref", "甲") + done("crossref"))
  expect(await search).toMatchObject({
    completed: false,
    sources: [
      { source: "arxiv", items: [], error: expect.stringContaining("请检查网络") },
      { source: "crossref", items: [{ title: "甲" }] }
    ]
  })
})

test("a search that the user stops fails as a whole", async () => {
  const { client, agent } = await start()
  const stop = new AbortController()
  const search = client.searchPapers(QUERY, { signal: stop.signal })
  await agent.send(found("crossref", "甲"))
  stop.abort(new Error("停止"))
  await expect(search).rejects.toThrow("停止")
})

test.for<[object, string[]]>([
  [{}, ["深度学习：综述", "稿约与我", "2021", "2021年", "无年份", "RETRACTED: 深度学习：综述"]],
  [{ from_year: 2020, to_year: 2021 }, ["深度学习：综述", "2021"]],
  [{ query: "《深度学习 综述》" }, ["深度学习：综述", "RETRACTED: 深度学习：综述"]]
])("the filter %j keeps the papers %j", ([filters, titles]) => {
  const rows = [
    { title: "深度学习：综述", year: 2020 },
    { title: "本刊稿约 ", year: 2020 },
    { title: "稿约与我", year: 1999 },
    { title: "2021", year: "2021" },
    { title: "2021年", year: "2021年" },
    { title: "无年份" },
    { title: "RETRACTED: 深度学习：综述" },
    { title: " " },
    null
  ]
  const { items, excluded } = paperSourceResult("x", rows, 20, {
    query: "q",
    from_year: undefined,
    to_year: undefined,
    ...filters
  })
  expect([items.map(({ title }) => title), excluded]).toEqual([titles, rows.length - titles.length])
})

test("long rows are shortened, and a small row can still fit after a large one was left out", () => {
  const row = {
    title: "题",
    doi: null,
    metadata: { doi: "10.1/a", venue: 5 },
    abstract: "字".repeat(1300),
    year: "2020"
  }
  const authors = [...Array(8).fill("李"), "第九"]
  expect(paperExcerpt({ ...row, authors, secret: 1 })).toEqual({
    title: "题",
    abstract: "字".repeat(1200),
    doi: "10.1/a",
    year: "2020",
    authors: authors.slice(0, 8)
  })
  const large = { title: "大".repeat(100) }
  const small = { title: "小" }
  expect(boundedPaperRows([small, large, small], 100)).toEqual({ items: [small, small], truncated: true })
})

test.each([
  ["《Attention Is All You Need》", "Attention Is All You Need"],
  [" 题名：深度学习 ", "深度学习"],
  ["比较《红楼梦》与《水浒传》", undefined],
  ["《红楼梦》与《水浒传》", undefined],
  ["BERT: Pre-training", undefined]
])("%s names the title %s", (query, title) => expect(paperTitleQuery(query)).toBe(title))

test.each([{ query: " " }, { limit: 21 }, { sources: ["../x"] }, { from_year: 2021, to_year: 2020 }])(
  "refuses %j",
  (wrong) => {
    expect(() => readPaperQuery({ ...QUERY, ...wrong })).toThrow("论文检索参数无效")
  }
)
