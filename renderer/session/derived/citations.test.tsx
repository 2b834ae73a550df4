/*
 * Checks how search results become sources and which of them each text part may cite. The first
 * tests call the extraction and merging functions directly with made-up tool output. The others
 * mount the citation provider around a small session state, change that state or its paged
 * history, and read the sources by the id of a text part. Searches in older history finish later,
 * so those tests poll for the result and count the pages read.
 */
import { expect, test } from "vitest"
import type { Part, StoredMessage } from "#common/records/message.ts"
import { useCitations } from "#renderer/content/citation/citation-context.ts"
import { createState } from "#renderer/kit/state.ts"
import { citationSources, toEarlierSources, withoutDuplicates } from "#renderer/session/derived/citation-sources.ts"
import { CitationSourcesProvider } from "#renderer/session/derived/citations.tsx"
import { emptySessionData } from "#renderer/sync/session/data.ts"
import { mountValue } from "#renderer/test/platform.tsx"
import { answer, finishedToolPart, textPart, userMessage } from "#renderer/test/records.ts"
import { createTestStore, flushPromises } from "#renderer/test/session-store.ts"

/**
 * Contains non-ASCII characters and a “#”, so the expected link shows that both are encoded.
 */
const doi = "10.1000/热岛#1"
test.for<[string, unknown, object[]]>([
  [
    "a resolver's address",
    {
      source: "索引",
      results: [{ title: "甲", doi: `http://dx.doi.org/${doi}`, authors: ["周岚", { name: "何一舟" }, 1], year: 2023 }]
    },
    [
      {
        id: "c:1",
        source: "索引",
        authors: "周岚, 何一舟",
        year: "2023",
        url: "https://doi.org/10.1000/%E7%83%AD%E5%B2%9B%231"
      }
    ]
  ],
  [
    "failed rows",
    [
      { title: "甲", error: "x" },
      { status: "failed", items: [{ title: "乙" }] }
    ],
    []
  ],
  ["a row with rows", { title: "甲", items: [{ title: "乙" }] }, [{ title: "甲" }]],
  [
    "a passage",
    { source: "索引", data: [{ doc_name: "甲", kb_name: "库", cite: "A1B2C3" }] },
    [{ source: "", library: "库", cite: "" }]
  ],
  [
    "one work twice",
    [{ title: "甲", doi }, { title: "又是甲", doi }, { title: "乙" }],
    [{ id: "c:1", rows: [{ record: { title: "甲" } }, { record: { title: "又是甲" } }] }, { id: "c:3" }]
  ],
  ["a script as link", [{ title: "甲", url: "javascript:alert(1)" }], [{ url: undefined }]],
  ["too deep", [[[[[[{ title: "甲" }]]]]]], []]
])("sources of %s", ([, value, expected]) => {
  // The empty output passes the length check, and json supplies the value to visit. toMatchObject
  // compares just the named fields of each source, but the number of sources must match.
  expect(citationSources({ input: {}, output: "", callID: "c", metadata: {}, json: () => value })).toMatchObject(
    expected
  )
})

// All passages but “别的” share a code and so form one group. “顺带” has rank 2 in search 2 and “正是”
// rank 1 in search 3, so the latter leads; the passage from the earlier turn comes last, despite
// its rank of 1.
test("the passages of one work are sorted by relevance to the latest question", () => {
  const search = (callID: string, ...passages: string[]) => {
    const items = passages.map((content) => ({
      title: content,
      content,
      cite: content === "别的" ? "d4e5f6" : "a1b2c3"
    }))
    return citationSources({ input: { query: callID }, output: "", callID, metadata: {}, json: () => ({ items }) })
  }
  // The sources are passed in the order they were found, so the expected order can come only from
  // the merge.
  const found = [...toEarlierSources(search("1", "上一问")), ...search("2", "别的", "顺带"), ...search("3", "正是")]
  expect(withoutDuplicates(found)[0]).toMatchObject({
    excerpt: "正是",
    rows: [
      { record: { content: "正是" }, query: "3" },
      { record: { content: "顺带" }, query: "2" },
      { record: { content: "上一问" }, query: "1" }
    ]
  })
})

/**
 * Stands for a history without further pages, so that sources can come only from the loaded
 * messages.
 */
async function* noPages() {}

test("a text can cite the sources found so far, and keeps its list while the conversation grows", async () => {
  const search = (id: string, messageID: string, cite?: string) =>
    finishedToolPart(id, messageID, "quorvel_papers", [{ title: id, cite }])
  const [data, update] = createState(emptySessionData())
  update(({ message, part }) => {
    message["s"] = [
      userMessage("u", 1),
      answer("a", 2, "u"),
      answer("b", 3, "u"),
      userMessage("v", 4),
      answer("c", 5, "v")
    ]
    // The “read” part also outputs a titled row, but it isn't a search tool, so “x” must not
    // appear in any list.
    part["a"] = [search("甲", "a"), textPart("ta", "a", ""), finishedToolPart("x", "a", "read", [{ title: "x" }])]
    // The search comes after the text in the same message. Its source still counts for “tb”,
    // because the index gathers a message's sources before it looks at the text parts.
    part["b"] = [textPart("tb", "b", ""), search("乙", "b", "a1b2c3")]
    // Belongs to the next turn. “甲” has no code and is lost there, while “乙” carries over as an
    // earlier source.
    part["c"] = [textPart("tc", "c", "")]
  })
  const { value: sourcesOf } = await mountValue(useCitations, {
    wrapper: (props) => (
      <CitationSourcesProvider
        sessionID="s"
        messages={data.message["s"] ?? []}
        parts={data.part}
        readPages={noPages}
        readRestOfTurn={noPages}
      >
        {props.children}
      </CitationSourcesProvider>
    )
  })
  const titles = () =>
    ["ta", "tb", "tc"].map((id) =>
      sourcesOf(id)
        .map(({ title }) => title)
        .join("")
    )
  // Sources of an earlier turn can still be cited by their code.
  expect(titles()).toEqual(["甲", "甲乙", "乙"])
  expect(sourcesOf("tc")).toMatchObject([{ cite: "a1b2c3", earlier: true }])
  // The list itself is kept for the toBe check below: an equal but new list would render the
  // finished answer again.
  const before = sourcesOf("tb")
  update(({ part }) => part["c"]?.push(search("丙", "c")))
  expect(titles()).toEqual(["甲", "甲乙", "乙丙"])
  expect(sourcesOf("tb")).toBe(before)
})

// The history is read page by page, and a subagent's conversation is read as soon as the task that
// names it turns up.
test("a code is looked for once, in older messages and in the conversations of subagents", async () => {
  const search = (cite: string) => finishedToolPart(cite, "a", "quorvel_search", [{ title: cite, cite }])
  const task = finishedToolPart("t", "a", "task", "")
  // The session id in the metadata of a task part links to the subagent's conversation. The type
  // check is needed to access the state of the part.
  if (task.type === "tool") Object.assign(task.state, { metadata: { sessionId: "child" } })
  const message = (...parts: Part[]) => ({ info: answer("a", 1, "u"), parts })
  const pages: Record<string, StoredMessage[][]> = {
    s: [[message()], [message(task)], [message(search("older1"))], [message()]],
    child: [[message(search("child1"))]]
  }
  // Records each page when it is requested, which shows both the order of reading and where it
  // stops.
  const read: string[] = []
  async function* readPages(sessionID: string) {
    for (const [index, page] of (pages[sessionID] ?? []).entries()) {
      read.push(`${sessionID} ${index}`)
      yield page
    }
  }
  const [data, update] = createState(emptySessionData())
  update(({ message, part }) => {
    message["s"] = [userMessage("u", 1), answer("b", 2, "u")]
    part["b"] = [textPart("t1", "b", "一致 [@child1, @older1]")]
  })
  const { value: sourcesOf } = await mountValue(useCitations, {
    wrapper: (props) => (
      <CitationSourcesProvider
        sessionID="s"
        messages={data.message["s"] ?? []}
        parts={data.part}
        readPages={readPages}
        readRestOfTurn={noPages}
      >
        {props.children}
      </CitationSourcesProvider>
    )
  })
  await expect.poll(() => sourcesOf("t1").map(({ title }) => title)).toEqual(["child1", "older1"])
  // Both codes are found by the third page of “s”, so its fourth page is never requested.
  expect(read).toEqual(["s 0", "s 1", "child 0", "s 2"])

  // A key of the author's own bibliography has no source.
  const own = (id: string) => update(({ part }) => part["b"]?.push(textPart(id, "b", "见 [@wang21]")))
  // “wang21” has six lowercase letters and digits, so its form alone doesn't tell it from a source
  // code.
  own("t2")
  // Four pages were read before. The unknown key costs one full pass: four pages of “s” and one of
  // “child”, nine in all.
  await expect.poll(() => read.length).toBe(9)
  own("t3")
  // Gives a repeated search time to start reading, which would raise the count above nine.
  await flushPromises()
  expect([read.length, sourcesOf("t3")]).toEqual([9, []])
})

// The source is in the first step of a turn of 101 messages, outside the part that the page loads.
test("a long turn that is opened again can cite what was found before its loaded messages", async () => {
  const prompt = { info: userMessage("u", 0), parts: [] }
  const steps = Array.from({ length: 99 }, (_, index) => ({
    info: answer(`a${index}`, index + 1, "u"),
    parts: index === 0 ? [finishedToolPart("甲", "a0", "quorvel_papers", [{ title: "甲", doi }])] : []
  }))
  // Cites by DOI and not by code, so the source has to come from the same turn.
  const last = { info: answer("z", 100, "u"), parts: [textPart("t", "z", `见 ${doi}`)] }
  const all: StoredMessage[] = [prompt, ...steps, last]
  // The first request returns the newest messages, and the one with a cursor returns all the rest.
  // The prompt can also be fetched by itself.
  const store = createTestStore({
    message: async () => prompt,
    messages: async (_, limit, before) =>
      before === undefined
        ? { items: all.slice(-limit), cursor: "older" }
        : { items: all.slice(0, all.length - limit), cursor: undefined }
  })
  const { value: sourcesOf } = await mountValue(useCitations, {
    wrapper: (props) => (
      <CitationSourcesProvider
        sessionID="s"
        messages={store.data.message["s"] ?? []}
        parts={store.data.part}
        readPages={noPages}
        readRestOfTurn={store.history.readRestOfTurn}
      >
        {props.children}
      </CitationSourcesProvider>
    )
  })
  await store.sync("s")
  // Has to poll, because the provider waits for an idle moment before it reads the start of the
  // turn. The source isn't marked as earlier, since it belongs to the same turn.
  await expect.poll(() => sourcesOf("t")).toMatchObject([{ title: "甲", earlier: false }])
  // Finding the source must not add the older steps to the page: 61 of the 101 messages stay
  // loaded.
  expect(store.data.message["s"]).toHaveLength(61)
})
