/*
 * Runs the directory search against a small made-up file system, and the task queue by itself. The
 * fake server records the directories it is asked to list, which shows both the results and the
 * requests behind them. Each search test builds a new search through `setUp`, because listings are
 * remembered for as long as a search object lives.
 */
import { expect, test } from "vitest"
import { createPriorityTaskQueue } from "#renderer/dialogs/directory/queue.ts"
import { createDirectorySearch } from "#renderer/dialogs/directory/search.ts"

/**
 * Maps a directory to the names of its subdirectories. A directory without an entry can't be
 * listed, such as "/home/me/projects".
 */
const FOLDERS: Record<string, string[]> = {
  "/": ["home"],
  "/home": ["me"],
  "/home/me": ["projects", "Pro", "毕业论文"],
  "/home/me/Pro": ["inner"],
  "/home/me/毕业论文": ["第一章", "第二章"],
  "/many": Array.from({ length: 50_000 }, (_, index) => `f${index}`)
}

function setUp(base = "/home/me/毕业论文") {
  const listed: string[] = []
  const search = createDirectorySearch({
    home: () => "/home/me",
    base: () => base,
    sdk: {
      api: {
        file: {
          // The added file "pro.txt" must never be suggested, though it matches "pro". An unknown
          // directory rejects the request, which the search treats as an empty listing.
          async list(input) {
            const directory = input?.location?.directory ?? ""
            listed.push(directory)
            const names = FOLDERS[directory]
            if (!names) throw new Error("No such directory")
            return {
              data: [
                ...names.map((name) => ({ path: `${name}/`, type: "directory" as const })),
                { path: "pro.txt", type: "file" }
              ]
            }
          },
          // Any other word fails, which makes the search fall back to the names directly below the
          // base, as for "一章".
          async find({ query }) {
            if (query !== "图") throw new Error("No index")
            return { data: [{ path: "第一章/图/", type: "directory" }] }
          }
        }
      }
    }
  })
  return { search, listed }
}

// In "/h/m/论文/二" each part matches a piece of a name: home, me, 毕业论文, 第二章. "~/pro" equals "Pro"
// but for case, so the home directory and the contents of "Pro" are suggested too, while "~/proj"
// gives only its match.
test.each([
  ["~", ["", "/projects", "/Pro", "/毕业论文"]],
  ["~/proj", ["/projects"]],
  ["~/pro", ["", "/Pro", "/projects", "/Pro/inner"]],
  ["/h/m/论文/二", ["/毕业论文/第二章"]],
  ["..\\proj", ["/projects"]],
  ["~/projects/", [""]],
  ["nowhere/x", []],
  ["图", ["/毕业论文/第一章/图"]],
  ["一章", ["/毕业论文/第一章"]]
])("%s suggests %j in the home directory", async (typed, paths) => {
  expect(await setUp().search(typed)).toEqual(paths.map((path) => `/home/me${path}`))
})

// Both searches start before the first listing arrives and share it. The first then stops before
// it asks for "/home".
test("a superseded search returns nothing and stops its requests, and no directory is listed twice", async () => {
  const { search, listed } = setUp()
  expect(await Promise.all([search("/home/me/"), search("/ho")])).toEqual([[], ["/home"]])
  expect(listed).toEqual(["/"])
})

test("a huge directory gives fifty suggestions, the exact name first", async () => {
  const found = await setUp("/many").search("./f49")
  expect([found.length, found[0]]).toEqual([50, "/many/f49"])
})

// With one slot, "a" starts at once and the rest wait. Raising "e" puts it after "c" among the
// user's tasks, and the newest is taken first: e, c, then b and d.
test("the queue runs the user's newest task first, background tasks in order, and continues after a failure", async () => {
  const queue = createPriorityTaskQueue<string>(1)
  const started: string[] = []
  const add = (key: string, priority: "user" | "background") =>
    queue.schedule(key, priority, () => {
      started.push(key)
      if (key === "c") throw new Error("broken")
      return Promise.resolve(key)
    })
  const jobs = [
    add("a", "background"),
    add("b", "background"),
    add("c", "user"),
    add("d", "background"),
    add("e", "background")
  ]
  expect(add("a", "user")).toBe(jobs[0])
  expect(add("e", "user")).toBe(jobs[4])
  const outcomes = await Promise.allSettled(jobs)
  expect(outcomes.map((outcome) => outcome.status === "fulfilled" && outcome.value)).toEqual([
    "a",
    "b",
    false,
    "d",
    "e"
  ])
  // A finished key is forgotten, so the same key runs again.
  await add("a", "user")
  expect(started).toEqual(["a", "e", "c", "b", "d", "a"])
})
