/*
 * Runs the review services against a scripted cloud, compiler and review product. The tests judge
 * them by the records file on disk, by what the product has counted and by what `restore` returns.
 * `start` prepares the servers, a signed-in client and a valid request, and each service made from
 * that client stands for one run of the program, so a second service over the same file is a
 * restart. Reviews go on in the background, so a test has to wait with `eventually` for a phase
 * before it checks the counts.
 */
import { createHash, randomUUID } from "node:crypto"
import { globSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"
import { recordOf } from "#common/json.ts"
import { createLatexManuscriptReviewService, createWordReviewService } from "#desktop/cloud/review/service.ts"
import { newClient, signedInClient, signIn } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { reviewReport, serveCompiler, serveReviews } from "#test/cloud/review.ts"
import { serveWriting } from "#test/cloud/writing.ts"

/**
 * The tests make records and files slightly older than this to pass the limit after which a review
 * is given up or a file is set aside.
 */
const DAY_MS = 24 * 60 * 60 * 1000
/**
 * Repeats the check until it no longer throws, so a failed expectation or a file that doesn't
 * exist yet only means another attempt.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 60_000 })
/**
 * What the product counts for one complete review. A repeated step would raise one of the numbers
 * to 2.
 */
const ONCE = { projects: 1, files: 1, parsed: 1, submitted: 1 }

async function start() {
  const cloud = await openCloud()
  // Hooks registered later run first, so the services from `launch` are disposed of before their
  // cloud closes.
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const product = serveReviews(cloud)
  serveCompiler(cloud)
  const orrinford = product.env.RZ_ORRINFORD_URL
  const client = await signedInClient(cloud, { orrinford })
  const projectID = String(recordOf(await client.ecosystem("latex.create", { title: "论文", engine: "xelatex" }))["id"])

  /** Starts the program. It ends with the test, unless it has ended before. */
  function launch() {
    // Polls every 10 ms instead of the default 5 seconds.
    const service = createLatexManuscriptReviewService(client, 10)
    // `dispose` can be passed without its object because it doesn't use `this`, and a second call
    // after a test's own is harmless.
    onTestFinished(service.dispose)
    return service
  }
  // Has to repeat how the store derives its file name, including the order of the parts. If the
  // two differ, `records` finds no file and `write` prepares one that no service reads.
  const key = JSON.stringify([cloud.url, orrinford, "user-1", projectID])
  const file = join(client.config.directory, `latex-review-${createHash("sha256").update(key).digest("hex")}.json`)
  return {
    cloud,
    client,
    product,
    launch,
    projectID,
    file,
    request: {
      projectID,
      accountID: "user-1",
      path: "main.tex",
      expectedVersion: 1,
      goal: " 检查方法 ",
      requestID: randomUUID(),
      confirmed: true
    },
    // Reads the file anew at each call, so a test sees what a restarted program would find, not
    // what a service holds in memory.
    records: (): ManuscriptReviewRecord[] => JSON.parse(readFileSync(file, "utf8")),
    // Replaces the whole file without going through the store, which allows states that a service
    // wouldn't save itself.
    write: (...records: object[]) => writeFileSync(file, JSON.stringify(records))
  }
}

test("a project is reviewed only once, even if requested repeatedly, and the charge appears when it is known", async () => {
  const { cloud, product, launch, request, records, projectID } = await start()
  const reviews = launch()
  // Neither call waits for the other, as with a double click. Both carry the same `requestID` and
  // must end up with one record.
  const [first, again] = await Promise.all([reviews.start(request), reviews.start(request)])
  expect([first, again]).toMatchObject([{ phase: "preparing", goal: "检查方法" }, { requestID: request.requestID }])
  // While a review is running, a request with a new id gets the running review back, and its own
  // goal is ignored.
  const other = await reviews.start({ ...request, requestID: randomUUID(), goal: "再审一次" })
  expect(other.requestID).toBe(request.requestID)
  // The same id with another goal is an error, because returning the first review would hide that
  // the new goal was not used.
  await expect(reviews.start({ ...request, goal: "别的" })).rejects.toThrow("请求编号已用于其他审稿参数")

  await eventually(() => expect(records()).toMatchObject([{ phase: "completed", report: reviewReport }]))
  expect(product.count()).toEqual(ONCE)
  expect(cloud.seen("POST", "/orrinford/projects/review-1/evaluate")[0]?.body).toEqual({ goal: "检查方法" })

  // A completed review has no timer, so its charge is read only when `restore` is called. That
  // call returns the record as it was before the reading it launches, so a new charge shows up in
  // a later look.
  const look = () => reviews.restore(projectID, "user-1")
  await eventually(async () =>
    expect((await look())?.billing).toEqual({ coins_charged: null, billing_status: "pending" })
  )
  product.state.charge = "2.5"
  await eventually(async () =>
    expect((await look())?.billing).toEqual({ coins_charged: "2.5", billing_status: "settled" })
  )

  // With the first review settled, a new id is admitted as a second record, and the first one
  // stays in the file.
  await reviews.start({ ...request, requestID: randomUUID() })
  expect(records()).toHaveLength(2)
})

/** Returns a program that ends at its first request to a matching address, before or after the request arrives. */
function endingProgram(where: RegExp, arrives: boolean) {
  const { promise, resolve } = Promise.withResolvers<void>()
  const transport: typeof fetch = async (input, init) => {
    if (!where.test(String(input))) return fetch(input, init)
    // The product handles the request, but the program never learns the answer.
    if (arrives) await fetch(input, init)
    resolve()
    // Never settles, so no error handling runs and the record stays as it was last saved, as if
    // the process had been killed.
    return new Promise(() => {})
  }
  return { transport, ended: promise }
}

// Each row gives the address, whether the request arrives, the final phase and the counts. If the
// request for the project never arrived, the list holds no recent project and the upload starts
// again. If it did arrive, the list shows a project that the record doesn't know, and the review
// fails instead of creating a second one. A lost submission stays "unconfirmed" with 0 submitted,
// because it is never sent again.
test.for([
  ["the compilation", /compile$/, false, "completed", ONCE],
  ["making its project", /presign$/, false, "completed", ONCE],
  ["making its project", /presign$/, true, "failed", { projects: 1, files: 0, parsed: 0, submitted: 0 }],
  ["the upload", /storage/, true, "failed", { projects: 1, files: 1, parsed: 0, submitted: 0 }],
  ["starting the parser", /process/, true, "failed", { ...ONCE, submitted: 0 }],
  ["the parsing", /upload\/task/, true, "completed", ONCE],
  ["the submission", /evaluate$/, true, "completed", ONCE],
  ["the submission", /evaluate$/, false, "unconfirmed", { ...ONCE, submitted: 0 }],
  ["the review", /tasks\/task/, true, "completed", ONCE]
] as const)("the program ends during %s (%s, arrived: %s)", async ([_, where, arrives, phase, counts]) => {
  const { client, product, launch, request, records, projectID } = await start()
  const { transport, ended } = endingProgram(where, arrives)
  // Not made with `launch`, because `dispose` would wait forever for the request that never
  // settles.
  await createLatexManuscriptReviewService(newClient({ ...client.config, fetch: transport }), 10).start(request)
  await ended

  const reviews = launch()
  // A new service does nothing by itself. This call finds the unfinished record and continues it.
  await reviews.restore(projectID, "user-1")
  await eventually(() => expect(records()).toMatchObject([{ phase }]))
  // Ends the polling first, so that no later step can change the counts.
  await reviews.dispose()
  expect(product.count()).toEqual(counts)
})

test.each([
  ["a submission that never arrived", "review-1"],
  ["a project that was deleted", "review-gone"]
])("%s no longer prevents a new review after a day", async (_, reviewProject) => {
  const { client, product, launch, request, records, write, projectID } = await start()
  // Creates a project without a review, so that the first case has one in which the lookup finds
  // nothing.
  await client.uploadReview([new File(["%PDF"], "manuscript.pdf")], "论文")
  const earlier = launch()
  await earlier.start(request)
  // Waits for the current step to end. Otherwise a late save could replace the record written
  // below.
  await earlier.dispose()
  write({
    ...records()[0],
    phase: "unconfirmed",
    projectID: reviewProject,
    submittedAt: new Date(Date.now() - DAY_MS - 1)
  })
  const reviews = launch()
  await reviews.restore(projectID, "user-1")
  await eventually(() => expect(records()).toMatchObject([{ phase: "failed" }]))
  await reviews.start({ ...request, requestID: randomUUID() })
  await eventually(() => expect(records()).toMatchObject([{ phase: "failed" }, { phase: "completed" }]))
  expect(product.count().submitted).toBe(1)
})

test("a manuscript is not submitted again if the agent has already requested its review", async () => {
  const { product, launch, request, records } = await start()
  // Holds the review in "parsing", so that the agent's task can be added before the review is
  // submitted.
  product.state.parsing = "processing"
  await launch().start(request)
  await eventually(() => expect(records()).toMatchObject([{ phase: "parsing" }]))
  // Must come before the parsing completes, because `submit` looks for an existing task only once,
  // just before it sends its own.
  product.tasks.set("review-1", "task-of-agent")
  product.state.parsing = "completed"
  await eventually(() => expect(records()).toMatchObject([{ phase: "completed", taskID: "task-of-agent" }]))
  expect(product.count().submitted).toBe(0)
})

test.each([
  ["is lost", 502],
  ["refuses the network's repetition", 409]
])("if the answer to a submission %s, the review is looked up and not submitted again", async (_, status) => {
  const { cloud, product, launch, request, records } = await start()
  // The task is created although the answer is an error, so in both cases only a lookup can show
  // that the submission succeeded.
  cloud.answer("POST", "/orrinford/projects/{id}/evaluate", ({ params }) => {
    product.tasks.set(params.id, "task-lost")
    return new Response(null, { status })
  })
  // The product's lists may not yet contain a task that has just begun.
  const unlist: () => void = cloud.answer(
    "GET",
    "/orrinford/tasks/{id}",
    () => (unlist(), new Response(null, { status: 404 }))
  )
  await launch().start(request)
  await eventually(() => expect(records()).toMatchObject([{ phase: "completed", taskID: "task-lost" }]))
  expect(product.count()).toEqual(ONCE)
})

test.for<[string, string, (test: Awaited<ReturnType<typeof start>>) => unknown]>([
  ["the text has changed", "文件版本已变化", ({ request }) => (request.expectedVersion = 2)],
  [
    "the project is being compiled",
    "项目正在编译",
    ({ cloud }) => cloud.answer("GET", "/latex/projects/{id}/compile/status", () => [{ status: "queued" }])
  ],
  [
    "a file has changed during the compilation",
    "编译期间已变化",
    ({ cloud, client, projectID }) =>
      cloud.answer("GET", "/scripted.pdf", async () => {
        // The edit happens while the finished PDF is being fetched, so the project changes after
        // the review has begun to compile it.
        await client.ecosystem("latex.create_file", { project_id: projectID, path: "新.tex", content: "" })
        return new Response("%PDF-")
      })
  ]
])("nothing is uploaded, and the review says why, when %s", async ([_, reason, change]) => {
  const context = await start()
  await change(context)
  await context.launch().start(context.request)
  // The reason is the source's own message, since the failure comes while the phase is still
  // "preparing".
  const failed = { phase: "failed", reason: expect.stringContaining(reason) }
  await eventually(() => expect(context.records()).toMatchObject([failed]))
  expect(context.product.count().projects).toBe(0)
})

test("a review waits until its account is signed in, and never uses another one", async () => {
  const { cloud, client, product, launch, request, records, projectID } = await start()
  // Keeps the review from finishing before the account changes.
  product.state.reviewing = "running"
  const reviews = launch()
  await reviews.start(request)
  await eventually(() => expect(records()).toMatchObject([{ phase: "reviewing" }]))
  await client.adopt(signIn(cloud, { userID: "user-2" }))
  await expect(reviews.restore(projectID, "user-1")).rejects.toMatchObject({ code: "account-changed" })
  product.state.reviewing = "completed"
  await client.adopt(signIn(cloud))
  // A sign-in error of this kind leaves no timer behind, so the review goes on only after this
  // call.
  await reviews.restore(projectID, "user-1")
  await eventually(() => expect(records()).toMatchObject([{ phase: "completed" }]))
})

test("invalid or foreign records are neither used nor overwritten, and are set aside after a day", async () => {
  const { launch, request, write, records, projectID, file } = await start()
  // A request isn't a complete record: it lacks `createdAt`, for example. The store must refuse it
  // although its phase looks finished.
  write({ ...request, phase: "completed" })
  const reviews = launch()
  await expect(reviews.start(request)).rejects.toThrow("请保留记录")
  await expect(reviews.restore(projectID, "user-1")).rejects.toThrow("请保留记录")
  expect(records()).toHaveLength(1)

  const yesterday = new Date(Date.now() - DAY_MS - 1000)
  // The age is taken from the file's modification time, since the content of an invalid record
  // can't be relied on.
  utimesSync(file, yesterday, yesterday)
  expect(await reviews.start(request)).toMatchObject({ phase: "preparing" })
  // The old file is kept under the same name with a suffix that starts with a digit.
  expect(globSync(`${file}.[0-9]*`)).toHaveLength(1)
})

test("a review is refused at once if no review product is configured", async () => {
  const { cloud, request, projectID } = await start()
  // Forgets the requests of the preparation, so that the last check covers only what follows.
  cloud.requests.length = 0
  const reviews = createLatexManuscriptReviewService(await signedInClient(cloud))
  await expect(reviews.start(request)).rejects.toThrow("请核对")
  expect(await reviews.restore(projectID, "user-1")).toBeNull()
  expect(cloud.requests).toEqual([])
})

test("a writing document is submitted as Markdown, if it is still the confirmed version", async () => {
  const { cloud, client, product } = await start()
  const paragraph = (text: string) => ({ type: "paragraph", content: [{ type: "text", text }] })
  const { id, updated_at } = serveWriting(cloud).addDocument("摘要", {
    content_json: { type: "doc", content: [paragraph("正文")] }
  })
  const reviews = createWordReviewService(client, 10)
  onTestFinished(reviews.dispose)
  const request = { documentID: id, accountID: "user-1", goal: "检查", confirmed: true }
  const look = () => reviews.restore(id, "user-1")

  // The wrong version is not refused by `start`. It is noticed in the background, when the
  // document is read, and ends the review as "failed".
  await reviews.start({ ...request, requestID: randomUUID(), expectedUpdatedAt: "earlier" })
  await eventually(async () => expect(await look()).toMatchObject({ phase: "failed" }))
  await reviews.start({ ...request, requestID: randomUUID(), expectedUpdatedAt: updated_at })
  await eventually(async () => expect(await look()).toMatchObject({ phase: "completed" }))
  // A single project proves that the outdated request had uploaded nothing.
  expect([...product.projects.values()]).toMatchObject([{ name: "摘要", files: new Set(["manuscript.md"]) }])
})
