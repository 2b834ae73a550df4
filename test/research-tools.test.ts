// The plugin's tools other than those for LaTeX, in the real server: with the local services, and with a scripted
// cloud.

import { randomUUID } from "node:crypto"
import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect, vi } from "vitest"
import { LOCAL_BACKEND } from "#common/product.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { event, serveAgent } from "#test/cloud/agents.ts"
import { newClient, signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveReviews } from "#test/cloud/review.ts"
import { serveWritingAgent } from "#test/cloud/writing-agent.ts"
import { serveWriting } from "#test/cloud/writing.ts"
import { openLocal } from "#test/local/services.ts"
import { pdfOf } from "#test/pdf.ts"
import { startProductTools } from "#test/product-tools.ts"

const BASE = "my-knowledge"

const onThisComputer = Effect.gen(function* () {
  const local = yield* Effect.promise(() => openLocal())
  const address = { QUORVEL_LOCAL_URL: local.url }
  const client = newClient({ backend: LOCAL_BACKEND, fetch: withLocalServices(fetch, address) })
  const { access_token: access, refresh_token: refresh, user } = local.services.tokens.issue()
  yield* Effect.promise(() => client.adopt({ account: "", userID: user.id, access, refresh }))
  const tools = yield* startProductTools({
    RZ_BACKEND_URL: LOCAL_BACKEND,
    ...address,
    QUORVEL_AUTH_DIR: client.config.directory
  })
  return { client, ...tools }
})

it.live(
  "the agent adds papers to the knowledge base, finds a passage, reads on from there and saves the original",
  () =>
    Effect.flatMap(onThisComputer, ({ server, call, asks }) =>
      Effect.promise(async () => {
        const read = asks("quorvel", "knowledge:read")
        const list = asks("quorvel", "knowledge:list")
        const papers = {
          "热岛/热岛.pdf": pdfOf([["城市热岛"], ["绿地的图", "像分割。"]]),
          "~$热岛.docx": "打开时的锁文件",
          "扫描.pdf": pdfOf([[]]),
          "说明.zip": "不是文献"
        }
        mkdirSync(join(server.project, "文献/热岛"), { recursive: true })
        for (const [name, content] of Object.entries(papers)) writeFileSync(join(server.project, "文献", name), content)

        expect((await call("knowledge", {}, list)).items).toMatchObject([
          { id: BASE, name: "我的知识库", selected: true }
        ])
        const add = asks("quorvel_write", "knowledge:add")
        const added = await call("knowledge_upload", { paths: ["文献", "没有.pdf"], kb_id: BASE }, add)
        expect(added).toMatchObject({
          total: 3,
          items: [
            { name: "热岛.pdf" },
            { name: "扫描.pdf" },
            { name: "没有.pdf", error: expect.stringContaining("不存在") }
          ]
        })
        const { items, ended } = await call("upload_progress", {}, list)
        expect([ended, items.map(({ name, status }: Record<string, string>) => `${name} ${status}`)]).toEqual([
          true,
          ["热岛.pdf SUCCESS", "扫描.pdf FAILED"]
        ])
        expect(await call("upload_progress", {}, list)).toContain("task_ids")
        const task_ids = added.items.flatMap(({ task_id }: Record<string, string>) => task_id ?? [])
        expect((await call("upload_progress", { task_ids }, list)).total).toBe(2)

        const found = await call("search", { query: "图像" }, asks("quorvel", "knowledge:search"))
        const [hit] = found.items
        expect(found).toMatchObject({ total: 1, items: [{ title: "热岛", page: 2, kb_name: "我的知识库" }] })
        const target = { kb_id: hit.collection_id, doc_ids: [hit.doc_id, task_ids[1]], offset: hit.offset }
        expect((await call("content", target, read)).items).toMatchObject([
          { title: "热岛", content: hit.content, cite: hit.cite },
          { title: "扫描", status: "failed", message: expect.stringContaining("扫描件") }
        ])

        const download = { kb_id: BASE, doc_id: hit.doc_id, path: "副本.pdf" }
        await call("download", download, asks("quorvel_write", "knowledge:download"))
        expect(readFileSync(join(server.project, "副本.pdf"))).toEqual(papers["热岛/热岛.pdf"])
        await call("download", { ...download, path: "文献/扫描.pdf" }, asks("quorvel_write", "knowledge:download"))
        expect(readFileSync(join(server.project, "文献/扫描.pdf"))).toEqual(papers["扫描.pdf"])
      })
    )
)

it.live("the model is offered what this computer can do, told how it searches, and kept to the user's choice", () =>
  Effect.flatMap(onThisComputer, ({ client, model, call, asks }) =>
    Effect.promise(async () => {
      await call("files", {}, asks("quorvel", "knowledge:list"))
      const tools: { function: { name: string; description: string } }[] = model.requests[0]?.body.tools
      const names = tools.map(({ function: { name } }) => name)
      expect(names).toEqual(expect.arrayContaining(["quorvel_search", "quorvel_papers", "quorvel_content"]))
      expect(names.filter((name) => /scholar|lambrek|writing|review|usage|public|quorvel_upload$/.test(name))).toEqual(
        []
      )
      expect(tools.find(({ function: { name } }) => name === "quorvel_search")?.function.description).toContain(
        "words, not meaning"
      )

      const search = (more = {}) => call("search", { query: "熵", ...more }, asks("quorvel", "knowledge:search"))
      expect(await search({ collection_ids: ["other"] })).toContain("用户没有选择")
      await client.clientSelection({ collections: [], documents: [], auto: false })
      expect(await search()).toMatchObject({ total: 0, message: expect.stringContaining("没有选择任何知识库") })
    })
  )
)

const withCloud = Effect.gen(function* () {
  const cloud = yield* Effect.promise(() => openCloud())
  yield* Effect.addFinalizer(() => Effect.promise(() => cloud[Symbol.asyncDispose]()))
  const client = yield* Effect.promise(() => signedInClient(cloud))
  const reviews = serveReviews(cloud)
  const tools = yield* startProductTools({
    ...cloud.env,
    ...reviews.env,
    QUORVEL_AUTH_DIR: client.config.directory
  })
  return { cloud, client, ...tools }
})

it.live("with a cloud the agent creates a document, has it written, reads it, and has a manuscript reviewed", () =>
  Effect.flatMap(withCloud, ({ cloud, client, server, session, call, asks }) =>
    Effect.promise(async () => {
      const writing = serveWriting(cloud)
      serveWritingAgent(cloud, [["editor_action_landed", { kind: "replace" }]])
      const created = await call(
        "lambrek_create",
        { title: "综述" },
        asks("quorvel_write", "write:writing.document_create")
      )
      expect(created).toMatchObject({ created: true, title: "综述", doc_type: "prose" })

      const { document_id } = created
      const task = { prompt: "写引言", task_type: "lit_review", document_id }
      expect(await call("writing_agent", task, asks("quorvel_write", "metered:writing.agent"))).toMatchObject({
        status: "completed",
        landed_actions: 1
      })
      const block = { type: "paragraph", attrs: { block_id: "b1" }, content: [{ type: "text", text: "引言" }] }
      Object.assign(writing.documents.get(document_id) ?? {}, { content_json: { type: "doc", content: [block] } })
      await client.wordSelection(session.id, document_id)
      expect(await call("lambrek_current", {}, asks("quorvel", "lambrek:current"))).toMatchObject({
        document_id,
        blocks: [{ block_id: "b1", text: "引言" }]
      })

      writeFileSync(join(server.project, "稿.md"), "正文")
      const manuscript = { paths: ["稿.md"], project_name: "稿" }
      const uploaded = await call("review_upload", manuscript, asks("quorvel_write", "review:upload"))
      expect(uploaded).toMatchObject({ imported: true, status: "processing" })
      const evaluation = { operation: "evaluate", project_id: uploaded.project_id }
      const review = await call("review", evaluation, asks("quorvel_write", "metered:orrinford.evaluate"))
      expect(review).toMatchObject({ task_id: expect.any(String) })
    })
  )
)

it.live("a picture is paid for once: a document can use an existing one, and a lost answer doesn't draw it again", () =>
  Effect.flatMap(withCloud, ({ cloud, call, asks }) =>
    Effect.promise(async () => {
      const { id: document_id, content_json } = serveWriting(cloud).addDocument("论文")
      cloud.answer("GET", "/writing/images", () => [{ id: 7, url: "https://images.test/a.png" }])
      const insertion = { name: "writing.image_insert", parameters: { document_id, image_id: "7" } }
      const inserted = await call("action", insertion, asks("quorvel_write", "write:writing.image_insert"))
      expect(inserted).toMatchObject({ document_id, inserted: true })
      expect(cloud.seen("PATCH", `/writing/documents/${document_id}`)).toMatchObject([
        { body: { base_content_json: content_json } }
      ])

      cloud.answer("POST", "/writing/images/generate", () => new Response(null, { status: 502 }))
      const drawing = { name: "writing.image_generate", parameters: { prompt: "热岛" } }
      expect(await call("action", drawing, asks("quorvel_write", "metered:writing.image_generate"))).toContain(
        "请先用 quorvel_action 的 writing.images 核对，不要重复提交"
      )
    })
  )
)

it.live("a discussion with a scholar is shown while it runs, and its last state is stored with the call", () =>
  Effect.flatMap(withCloud, ({ cloud, call, lastCall, asks }) =>
    Effect.promise(async () => {
      const profile = { scholar_profile: { name: "李雷" } }
      cloud.answer("GET", "/scholar/profiles/{id}", () => ({ data: profile }))
      const agent = serveAgent(cloud, "/agent/os-search/react")
      const shown = async () => {
        const state = await lastCall()
        return state && "metadata" in state ? state.metadata?.["quorvel_scholar"] : undefined
      }
      const answer = await call(
        "scholar_chat",
        { scholar_id: randomUUID(), prompt: "你怎么看？" },
        asks("quorvel_write", "metered:scholar.chat"),
        async () => {
          await agent.send(event("content", { delta: "我认为" }))
          const running = { answer: "我认为", status: "running" }
          await vi.waitFor(async () => expect(await shown()).toMatchObject(running), 60_000)
          await agent.send(event("content", { delta: "可行" }) + event("done", {}))
        }
      )
      expect(answer).toMatchObject({ status: "completed", answer: "我认为可行", conversation_id: agent.conversationID })
      expect(await shown()).toEqual(answer)
    })
  )
)
