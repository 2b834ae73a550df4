/*
 * Tests how sessions are grouped into projects and flattened into sidebar rows. Most cases
 * override a few fields of a shared input and compare only the row keys, which show both the order
 * and the kind of the rows. The last test feeds such rows to the function that picks the next
 * session after a removal.
 */
import { expect, test } from "vitest"
import { sidebarProjects } from "#renderer/layout/sessions/list/projects.ts"
import { type RowsInput, sessionAfter, sidebarRows } from "#renderer/layout/sessions/list/sessions-rows.ts"
import { session } from "#renderer/test/records.ts"

const at = (id: string, directory: string) => session(id, { directory })
/**
 * Builds a folder named by a UUID, such as 11111111-0000-4000-8000-000000000000 for "1", which
 * counts as one that the app created.
 */
const managed = (digit: string) => `/data/workspaces/${digit.repeat(8)}-0000-4000-8000-000000000000`
const nothing = { sections: [], pinned: [], placements: {}, archived: {} }

/**
 * By default a, c and d share one project and b has another, all are expanded, and the limit of 5
 * hides nothing.
 */
const rowsOf = (input: Partial<RowsInput>) =>
  sidebarRows({
    sessions: [at("a", "/甲"), at("b", "/乙"), at("c", "/甲"), at("d", "/甲")],
    archived: [],
    opened: [],
    organization: nothing,
    drafts: [],
    expanded: () => true,
    limit: () => 5,
    showsArchive: true,
    loaded: true,
    ...input
  })

test("projects are sorted by their latest session, and those with the same name show where they differ", () => {
  const projects = sidebarProjects(
    [at("1", "c:\\二\\论文\\"), at("2", "/一/论文/图"), at("3", "/家/一/论文"), at("4", "C:/二/论文")],
    [{ worktree: "/空", name: "笔记" }, { worktree: "/旧/一/论文" }, { worktree: "/论文" }]
  )
  // The first and last sessions differ in slashes and drive case but form one group. "一" alone
  // fits two of the namesakes, so those show two folders. The one at the top has no folder above
  // it and falls back to "/". Projects without sessions come last, in the order they were opened.
  expect(projects.map(({ label, sessions }) => [label, sessions.length])).toEqual([
    ["论文 · 二", 2],
    ["图", 1],
    ["论文 · 家/一", 1],
    ["笔记", 0],
    ["论文 · 旧/一", 0],
    ["论文 · /", 0]
  ])
})

test.each<[string, Partial<RowsInput>, string]>([
  ["a limit", { limit: () => 2 }, "projects project:/甲 a c more:/甲 project:/乙 b"],
  ["a folded project", { expanded: (directory) => directory !== "/甲" }, "projects project:/甲 project:/乙 b"],
  ["an empty project", { sessions: [], opened: [{ worktree: "/丙" }] }, "projects project:/丙 empty:/丙"],
  ["a list that is being read", { sessions: [], opened: [{ worktree: "/丙" }], loaded: false }, "projects project:/丙"],
  [
    "a draft in a folder that is not listed",
    { sessions: [], drafts: [{ type: "draft", server: "s", draftID: "1", directory: "/丙" }] },
    "projects project:/丙 draft:1"
  ],
  ["folders of the app", { sessions: [at("a", managed("1")), at("b", managed("2"))] }, "projects project: a b"],
  [
    "sessions that have several places",
    {
      organization: {
        sections: [
          { id: "s", name: "投稿" },
          { id: "unused", name: "空" }
        ],
        pinned: ["b", "deleted", "a"],
        placements: { b: "s", c: "s", d: "lost" },
        archived: { a: at("a", "/甲") }
      }
    },
    "pinned b section:s c projects project:/甲 d project:/乙 empty:/乙 archived a"
  ],
  [
    "an archived session that was deleted elsewhere",
    { sessions: [], organization: { ...nothing, archived: { gone: at("gone", "/甲") } } },
    "projects"
  ],
  [
    "an archive before the sessions are read",
    { sessions: [], organization: { ...nothing, archived: { a: at("a", "/甲") } }, loaded: false },
    "projects archived a"
  ]
])("the rows of %s", (_, input, keys) => {
  // Keys contain no spaces, so one string can list them. In the case with several places, a is
  // archived although pinned, b is pinned although it has a section, and d returns to its project
  // because its section doesn't exist. The project of b remains, but as empty.
  expect(rowsOf(input).map(({ key }) => key)).toEqual(keys.split(" "))
})

test("a removed session is followed by its neighbor in the list, never by an archived one", () => {
  const rows = rowsOf({ organization: { ...nothing, archived: { a: at("a", "/甲") } } })
  // Without the archived a, the list is c, d, b. After c comes d; b is last, so its predecessor d
  // is used; an unknown id has the index -1, which leads to the first session, c.
  expect(["c", "b", "not shown"].map((id) => sessionAfter(rows, id)?.id)).toEqual(["d", "d", "c"])
})
