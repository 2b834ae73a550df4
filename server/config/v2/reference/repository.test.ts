import { assert, it } from "@effect/vitest"
import { isBranchName, parseRemote, parseRepositoryReference } from "#server/config/v2/reference/repository.ts"

const remote = (text: string) => parseRepositoryReference(text)?.remote

it.each<[string, object]>([
  [
    "github:ann/thesis",
    { owner: "ann", repo: "thesis", remote: "https://github.com/ann/thesis.git", label: "ann/thesis" }
  ],
  ["ann/thesis.git", { host: "github.com", path: "ann/thesis" }],
  [
    "Lab.test/group/sub/数据.git",
    { host: "lab.test", repo: "数据", remote: "https://lab.test/group/sub/数据.git", label: "lab.test/group/sub/数据" }
  ],
  ["git@lab.test:ann/thesis.git", { host: "lab.test", owner: "ann", remote: "git@lab.test:ann/thesis.git" }],
  ["lab.test:2222/ann/thesis", { host: "lab.test", path: "2222/ann/thesis" }],
  ["https://ann:secret@lab.test:8443/a/b/", { host: "lab.test:8443", label: "lab.test:8443/a/b", protocol: "https:" }],
  ["ssh://git@github.com/ann/thesis", { remote: "https://github.com/ann/thesis.git" }]
])("reads %s", (text, expected) => assert.deepInclude(parseRemote(text), expected))

it("keeps the address of an unknown host unchanged", () => {
  assert.strictEqual(remote("https://lab.test/a/b"), "https://lab.test/a/b")
  assert.notProperty(parseRemote("lab.test/a/b/c"), "owner")
})

it.each(["", "thesis", "a/b/c", "a/..", "-x/b", "lab.test/../..", "https://lab.test", "-oProxyCommand=x:a", "a/b c"])(
  "rejects %j",
  (text) => assert.throws(() => parseRemote(text), "Repository must be a git URL")
)

it.each(["file:///论文/库.git", "file:///C:/论文/库.git", "file://lab.test/库.git"])("refuses the folder %s", (text) =>
  assert.throws(() => parseRemote(text), "Local file repositories are not supported")
)

it("validates names of branches", () => {
  const names = ["main", "feature/图-1", "-x", "a..b", "a b", "a/", "/a", "a.lock", "a/.b", "a@{1}", "--upload-pack=x"]
  assert.deepStrictEqual(names.filter(isBranchName), ["main", "feature/图-1"])
})
