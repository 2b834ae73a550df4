/*
 * Runs `uploadReview` of a signed-in client against a test cloud on which `serveReviews` provides
 * the review product. An upload asks for addresses, puts the files there and then starts the
 * parse, reporting to `checkpoint` on the way. Several tests replace a single answer along this
 * path. They then check how far the upload got by the recorded requests, the product's counts and
 * the calls of `checkpoint`.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { signedInClient, signIn } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveReviews } from "#test/cloud/review.ts"

const file = (name: string, text = "正文") => new File([text], name)
const files = (count: number) => Array.from({ length: count }, (_, index) => file(`${index}.md`))

async function start() {
  const cloud = await openCloud()
  // Registered before the client signs in, so the cloud is closed even if the rest of the setup
  // fails.
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const product = serveReviews(cloud)
  return { cloud, product, client: await signedInClient(cloud, { orrinford: product.env.RZ_ORRINFORD_URL }) }
}

test("each file is uploaded to its own address without the account's token, and then parsed", async () => {
  const { cloud, product, client } = await start()
  const checkpoint = vi.fn()
  const manuscripts = [file("论文.PDF"), file("附录.docx")]
  expect(await client.uploadReview(manuscripts, " 论文 ", { checkpoint })).toEqual({
    project_id: "review-1",
    task_id: "parse-review-1",
    status: "processing"
  })
  // The project is reported before a parse task exists, so the caller already knows its ID if a
  // later step fails.
  expect(checkpoint.mock.calls).toEqual([
    [{ projectID: "review-1" }],
    [{ projectID: "review-1", parseTaskID: "parse-review-1" }]
  ])
  // The name was passed with spaces around it and arrives trimmed.
  expect(await client.reviewProjects()).toMatchObject([
    { id: "review-1", name: "论文", status: "created", fileCount: 2 }
  ])
  const uploads = cloud.requests.filter(({ method }) => method === "PUT").map(({ headers }) => headers)
  // Both files hold the default text "正文", two characters of three bytes each in UTF-8, which
  // makes 6.
  expect(uploads).toMatchObject(Array(2).fill({ "content-type": "application/octet-stream", "content-length": "6" }))
  expect(uploads.some(({ authorization }) => authorization)).toBe(false)
  expect(product.count().parsed).toBe(1)
})

// Eleven files are one more than the limit of ten, and a name of only a space counts as missing.
test.for<[string, File[], string, string]>([
  ["too many files", files(11), "论文", "1–10 个文件"],
  ["one name twice", [file("a.md"), file("a.md")], "论文", "文件名不能重复"],
  ["an empty file", [file("a.md", "")], "论文", "非空"],
  ["a format that can't be read", [file("a.doc")], "论文", "PDF、DOCX、TXT、MD"],
  ["no name", files(1), " ", "项目名称"]
])("sends nothing for %s", async ([_, manuscripts, name, message]) => {
  const { cloud, client } = await start()
  await expect(client.uploadReview(manuscripts, name)).rejects.toThrow(message)
  // The list is empty only because `start` leaves no recorded request either. A setup that sends
  // one would break every case here.
  expect(cloud.requests).toEqual([])
})

test.for<[string, object[], string]>([
  ["to another host without encryption", [{ url: "http://storage.test/a" }], "不安全"],
  ["with a password", [{ url: "https://a:b@storage.test/a" }], "不安全"],
  ["for another file", [{ filename: "b.md" }], "缺少文件上传地址"],
  ["too many", [{}, { filename: "b.md" }], "地址与文件不匹配"]
])("uploads nothing to addresses %s", async ([_, rows, message]) => {
  const { cloud, product, client } = await start()
  // A valid row for "a.md". Each case overrides single fields of it, and `{}` keeps it unchanged,
  // so the last case fails only for having two addresses for one file.
  const row = { filename: "a.md", url: `${cloud.url}/review/storage/p/a.md`, content_type: "text/markdown" }
  cloud.answer("POST", "/review/upload/presign", () => ({
    project_id: "p",
    upload_urls: rows.map((more) => ({ ...row, ...more }))
  }))
  const checkpoint = vi.fn()
  await expect(client.uploadReview([file("a.md")], "论文", { checkpoint })).rejects.toThrow(message)
  // The one call reports the project, which exists once the addresses are given out. The addresses
  // are rejected after that.
  expect(checkpoint).toHaveBeenCalledOnce()
  expect(product.count().files).toBe(0)
})

test("nothing is parsed after a failed upload or a change of the account", async () => {
  const { cloud, product, client } = await start()
  const upload = () => client.uploadReview([file("a.md")], "论文")
  const answerUpload = (answer: () => unknown) =>
    cloud.answer("PUT", "/review/storage/{id}/{name}", answer, { isPublic: true })
  answerUpload(() => new Response(null, { status: 403 }))
  await expect(upload()).rejects.toThrow("（403），项目 review-1 尚未启动解析")
  // The account changes while the upload is being answered, so the upload itself succeeds and only
  // the check before the parse can stop it.
  answerUpload(() => client.adopt(signIn(cloud, { userID: "user-2" })))
  await expect(upload()).rejects.toThrow("账号已切换，解析未启动")
  // Covers both attempts above, since they share one product.
  expect(product.count().parsed).toBe(0)
})

test("a receipt for another project is not accepted", async () => {
  const { cloud, client } = await start()
  // The addresses were given out for "review-1", so the receipt names a project that doesn't
  // match.
  cloud.answer("POST", "/review/upload/process/{id}", () => ({ task_id: "t", project_id: "other" }))
  const checkpoint = vi.fn()
  await expect(client.uploadReview([file("a.md")], "论文", { checkpoint })).rejects.toThrow("解析回执异常")
  // The second call, which would carry the parse task, must not happen, or the caller would keep a
  // task of another project.
  expect(checkpoint).toHaveBeenCalledOnce()
})
