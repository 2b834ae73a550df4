/*
 * Checks how capability requests are built and how the assets of LaTeX projects are read, without
 * any server. The request tests call `ecosystemRequest` directly and compare its path and body, or
 * the message it throws. One test walks the capability table itself, so a newly added route is
 * covered at once. The asset tests feed the address check and the reader separately, the latter
 * with `Response` objects made in memory.
 */
import { expect, test } from "vitest"
import { capabilities, type Capability } from "#common/cloud/capabilities.ts"
import { latexAssetBytes, latexAssetURL } from "#desktop/cloud/capability/asset.ts"
import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"

const project_id = "0b0e7c1e-58f0-4a52-9d0c-2f6f4f3f9a11"
const project = `/latex/projects/${project_id}`

// Each row holds a name, parameters, the expected path and the expected body, which is left out
// where none is sent. In the second row the caller's own "%" is escaped to "%25", so "%2e%2e"
// stays a literal name instead of turning into "..".
test.for<[string, object, string, object?]>([
  ["latex.read", { project_id, path: "章/a b?.tex" }, `${project}/files/%E7%AB%A0/a%20b%3F.tex`],
  ["latex.read", { project_id, path: "%2e%2e/a" }, `${project}/files/%252e%252e/a`],
  ["latex.set_main", { project_id, main_file: "a.tex" }, project, { main_file: "a.tex" }],
  ["writing.document", { document_id: "a/../b" }, "/writing/documents/a%2F..%2Fb"],
  ["writing.documents", { project_id: undefined, limit: 5 }, "/writing/documents?limit=5"],
  [
    "grants.facets",
    { filters: { kind: "面上", year: 1 } },
    "/grants/facets",
    { filters: { info_type: "面上", year: 1 } }
  ],
  [
    "writing.image_generate",
    { prompt: " 细胞 ", style: " 水彩 ", size: " 1024 X 768 " },
    "/writing/images/generate",
    { prompt: "细胞\n\n视觉风格：水彩", size: "1024x768" }
  ],
  [
    "writing.image_generate",
    { prompt: " 细胞 ", style: " ", size: "Large" },
    "/writing/images/generate",
    { prompt: " 细胞 ", size: "auto" }
  ]
])("the request for the capability %s with %j", ([name, parameters, path, body]) => {
  const built = ecosystemRequest(name, parameters)
  expect([built.path, built.body]).toEqual([path, body])
})

test.for<[string, unknown, string | RegExp]>([
  ["toString", {}, "未知Quorvel能力"],
  ...["../../x", "a/./b", "/a", "a//b", "", "\ud800"].map((path): [string, object, string] => [
    "latex.delete_file",
    { project_id, path },
    "不符合目录要求：path: "
  ]),
  ["writing.document", { document_id: ".." }, "不符合目录要求：document_id: "],
  ["latex.files", { project_id: "import" }, "不符合目录要求：project_id: "],
  ["latex.compile", { project_id, mainFile: "a.tex" }, "mainFile"],
  ["latex.image_import", { project_id }, /image_id: .*。请先用 writing\.images/],
  ["writing.review", { document_id: "d", action: "accept", batch_id: "" }, "必须指定修改批次或块编号"]
])("refuses %s with %j", ([name, parameters, message]) => {
  expect(() => ecosystemRequest(name, parameters)).toThrow(message)
})

test("every placeholder in a route is a required parameter that can't change the route", () => {
  for (const { path, parameters } of Object.values<Capability>(capabilities))
    for (const [, name = ""] of path.matchAll(/\{(\w+)\}/g))
      expect(parameters[name], path).toMatch(name === "path" ? /^path$/ : /^(id|uuid|verdict)$/)
})

test("an asset's address must lie in its own project's storage", () => {
  const folder = "https://auth.test/storage/v1/object/public/latex-assets/p1"
  const check = (url: unknown) => latexAssetURL(url, "https://auth.test/auth/v1", "p1")
  expect(check(`${folder}/图.png`)).toBe(`${folder}/%E5%9B%BE.png`)
  expect(() => check(undefined)).toThrow("缺少可信存储地址")
  // The first ending turns the folder into "p10", which a prefix without its closing slash would
  // accept.
  for (const url of ["0/a", "/../p2/a", "/a%2Fb", "/a%5cb", "/a?b"].map((end) => folder + end))
    expect(() => check(url), url).toThrow("不属于当前项目")
  expect(() => check(`${folder.replace("auth.test", "evil.test")}/a`)).toThrow("不属于当前项目")
})

test("an asset must have the recorded size, and 32 MiB at most", async () => {
  const limit = 32 * 1024 * 1024
  const read = (size: number, expected: unknown) => latexAssetBytes(new Response(new Uint8Array(size)), expected)
  // The start of the well-known SHA-256 digest of "abc".
  expect((await latexAssetBytes(new Response("abc"), 3)).digest).toMatch(/^ba7816bf8f01cfea/)
  expect((await read(limit, limit)).bytes.length).toBe(limit)
  // A `Response` made from bytes has no content-length header, so this reaches the limit within
  // the read, whose message differs from that of the header check.
  await expect(read(limit + 1, limit + 1)).rejects.toThrow("资源超过32MB限制")
  await expect(read(3, "3")).rejects.toThrow("不一致")
  await expect(read(0, 0)).rejects.toThrow("不一致")
  await expect(latexAssetBytes(new Response("abc", { status: 404 }), 3)).rejects.toThrow("资源读取失败")
})
