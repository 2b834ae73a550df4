/*
 * Drives the dialogs that connect and edit a provider in a browser, against a server started anew
 * in each test. `open` picks a provider and answers model discovery with the mock `discover`,
 * whose calls show which address, key and headers the form sent. The sign-in tests answer the
 * authorization routes with a `fetch` of their own and pass other requests on. Outcomes are read
 * from the server's configuration, the model list or the headers that reached the model, mostly
 * after `closed` has waited for the dialog to go.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { DiscoveryInput, DiscoveryResult } from "#common/records/model-discovery.ts"
import { DialogConnectProvider } from "#renderer/dialogs/provider/connect.tsx"
import { DialogEditProvider } from "#renderer/dialogs/provider/custom/custom-provider-view.tsx"
import { editableProvider } from "#renderer/dialogs/provider/custom/edit.ts"
import { useProviders } from "#renderer/state/model/providers.ts"
import { openDialog } from "#renderer/test/dialog.tsx"
import { type ServerOptions, startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

const field = (name: string) => page.getByLabelText(name, { exact: true })
const button = (name: string | RegExp) => page.getByRole("button", { name })
const choice = (name: string | RegExp) => page.getByRole("option", { name })
const closed = () => expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
const found = {
  models: [
    { id: "a", name: "Alpha" },
    { id: "b", name: "b" }
  ]
}

type Discover = (input: DiscoveryInput) => Promise<DiscoveryResult>

/** The server asks a service for its models; `discover` answers in its place. */
const fetchWith =
  (discover: Discover): typeof fetch =>
  async (input, init) => {
    // One `Request` makes the address and the body readable in whichever form the caller passed
    // them. The body is read only for discovery, as a request whose body has been used can't be
    // forwarded.
    const request = new Request(input, init)
    if (new URL(request.url).pathname !== "/provider/models") return fetch(request)
    return Response.json(await discover(await request.json()))
  }

/**
 * Unless a test queues another answer, discovery returns the two models of `found`. `modelURL` is
 * the address of the configured provider `scripted`, so a custom provider given this address
 * reaches the test's own model.
 */
async function open(provider: string | RegExp, options?: ServerOptions) {
  const server = await startServer(options)
  const discover = vi.fn<Discover>(async () => found)
  const opened = await openDialog(server, () => <DialogConnectProvider />, { fetch: fetchWith(discover) })
  await choice(provider).click()
  const modelURL = (await server.client.config.get()).data.provider!["scripted"]!.options!.baseURL!
  return { ...opened, server, discover, modelURL }
}

async function describeProvider(baseURL: string) {
  await field("接口地址").fill(baseURL)
  // The name and the ID lie in the advanced settings, which have to be expanded before these
  // fields can be filled.
  await button("高级设置").click()
  await field("显示名称").fill("校内模型")
  await field("服务商 ID").fill("campus")
}

/** Returns the headers with which a prompt reaches the model. */
async function prompt(server: TestServer, providerID: string, modelID: string) {
  await server.model.say("好的")
  const sessionID = await createSession(server)
  await server.client.session.prompt({
    sessionID,
    model: { providerID, modelID },
    parts: [{ type: "text", text: "你好" }]
  })
  // Earlier prompts may have reached the model too, so the last entry is the one for this prompt.
  return (await server.model.headers()).at(-1)
}

test("a custom provider is saved with the chosen models, and the next one with its id gets neither its key nor its header", async () => {
  const { server, discover, modelURL, models, sync, show } = await open(/自定义服务商/)
  await describeProvider(modelURL)
  await field("API 密钥").fill("k")
  await field("请求头名称").fill("x-a")
  await field("请求头的值").fill("1")
  await button("获取模型").click()
  await expect.element(page.getByText("Alpha", { exact: true })).toBeVisible()
  // The space turns off the switch of `b`, so only `a` ends up in the entry's models and
  // whitelist.
  await userEvent.type(page.getByRole("switch", { name: "b", exact: true }), " ")
  await button("连接").click()
  await closed()
  // A single call is expected: connecting uses the models already fetched and doesn't ask again.
  expect(discover.mock.calls).toEqual([[{ baseURL: modelURL, apiKey: "k", headers: { "x-a": "1" } }]])
  const entry = (await server.client.global.config.get()).data.provider?.["campus"]
  expect([entry?.models, entry?.whitelist]).toEqual([{ a: { name: "Alpha" } }, ["a"]])
  await expect.poll(() => models.list().map(({ name }) => name)).toContain("Alpha")
  expect(await prompt(server, "campus", "a")).toMatchObject({ authorization: "Bearer k", "x-a": "1" })

  // The provider is disabled rather than deleted, and its id is then given to a new one. The key
  // and header of the first must not pass to it.
  await sync().updateConfig({ disabled_providers: ["campus"] })
  await show()
  await choice(/自定义服务商/).click()
  await describeProvider(modelURL.replace("/v1", "/other/v1"))
  await field("模型 ID").fill("c")
  await userEvent.keyboard("{Enter}")
  await closed()
  await expect.poll(() => models.list().map(({ name }) => name)).toContain("c")
  const headers = await prompt(server, "campus", "c")
  // The second provider uses another path on the same model server, so both prompts are counted in
  // one place: one for `a` and one for `c` make 2.
  expect([(await server.model.headers()).length, headers?.["authorization"], headers?.["x-a"]]).toEqual([
    2,
    undefined,
    undefined
  ])
})

test("a preset needs a key and Enter, and each failure is shown in the form", async () => {
  const { discover, models } = await open(/DeepSeek/)
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText("请填写 API 密钥。")).toBeVisible()
  // A rejection makes the request to the app's own server fail. The failures in the table below
  // are instead proper answers, in which the server reports what went wrong at the provider.
  discover.mockRejectedValueOnce(new TypeError("Failed to fetch"))
  // The key is typed without a click on its field, so this works only if the field has the focus.
  await userEvent.keyboard("k{Enter}")
  await expect.element(page.getByRole("alert").getByText(/服务器未能获取模型/)).toBeVisible()
  const failures = [
    [{ error: "network" }, "无法连接到服务商"],
    [{ error: "certificate" }, "无法验证服务商的证书"],
    [{ error: "http", status: 404 }, "请检查接口地址"],
    [{ error: "http", status: 503 }, "服务商暂时不可用"],
    [{ error: "http", status: 403 }, "你的密钥、账户或所在地区"],
    [{ error: "region" }, "不向你所在的地区"],
    [{ error: "http", status: 401 }, "密钥无效"]
  ] as const
  // Each answer is queued just before the Enter that uses it, and `told` needs to match only a
  // part of the message.
  for (const [failure, told] of failures) {
    discover.mockResolvedValueOnce(failure)
    await userEvent.keyboard("k{Enter}")
    await expect.element(page.getByRole("alert").getByText(new RegExp(told))).toBeVisible()
  }
  // The order of the table matters here: its last entry is the 401, which leaves the button
  // disabled until the key is edited.
  await expect.element(button("连接")).toBeDisabled()
  await expect.element(field("接口地址")).not.toBeVisible()

  await userEvent.keyboard("k{Enter}")
  await closed()
  // The rejected key was selected.
  expect(discover.mock.lastCall?.[0].apiKey).toBe("k")
  // Both models of `found` are chosen without a click, hence two for this provider.
  await expect.poll(() => models.list().filter(({ provider }) => provider.id === "deepseek")).toHaveLength(2)
})

test("an address and a key connect a service, and an error in the advanced settings expands them", async () => {
  const { server, discover, modelURL } = await open(/自定义服务商/)
  await field("接口地址").fill(modelURL)
  await field("API 密钥").fill("k")
  // An empty list is no failure, but it leaves nothing to choose, so the form stays open and
  // reveals the field for a model's ID.
  discover.mockResolvedValueOnce({ models: [] })
  await userEvent.keyboard("{Enter}")
  await expect.element(field("模型 ID")).toBeVisible()
  await field("模型 ID").fill("m1")
  await userEvent.keyboard("{Enter}")
  await closed()
  const { host } = new URL(modelURL)
  const entry = (await server.client.global.config.get()).data.provider?.[host.replace(/\W/g, "-")]
  expect(entry).toMatchObject({ name: host, options: { baseURL: modelURL }, models: { m1: { name: "m1" } } })
})

test("connecting a service on this computer again keeps its one entry", async () => {
  const { server, discover, show } = await open(/Ollama/)
  // The models are found as soon as the service is picked, without a key or a click.
  await expect.element(page.getByText("找到 2 个模型，已选 2 个")).toBeVisible()
  await button("连接").click()
  await closed()
  // The third model makes the second answer differ from the first, so the final check shows that
  // the one entry was updated and not merely left alone.
  discover.mockResolvedValueOnce({ models: [...found.models, { id: "c", name: "c" }] })
  await show()
  await choice(/Ollama/).click()
  await expect.element(page.getByText("找到 3 个模型，已选 3 个")).toBeVisible()
  await button("保存").click()
  await closed()
  const { provider } = (await server.client.global.config.get()).data
  expect(Object.entries(provider ?? {}).map(([id, { models }]) => [id, Object.keys(models ?? {})])).toEqual([
    ["ollama", ["a", "b", "c"]]
  ])
})

test("another origin clears the credentials and drops a late answer of the old one; another path keeps them", async () => {
  const { discover } = await open(/自定义服务商/)
  await describeProvider("http://127.0.0.1:1/v1")
  await field("API 密钥").fill("k")
  await field("请求头名称").fill("x-a")
  await field("请求头的值").fill("1")
  // Only the path changes, from `/v1` to `/v2`, so the key and the header are still sent in the
  // first call.
  await field("接口地址").fill("http://127.0.0.1:1/v2")
  // Holding the answer back leaves the request open while the address is edited.
  const late = Promise.withResolvers<DiscoveryResult>()
  discover.mockReturnValueOnce(late.promise)
  await button("连接").click()
  // Port 2 in place of 1 makes this another origin. The credentials are cleared, and the answer
  // that arrives next belongs to the old address and must not complete the form.
  await field("接口地址").fill("http://127.0.0.1:2/v2")
  late.resolve(found)
  await button("连接").click()
  expect(discover.mock.calls.map(([{ apiKey, headers }]) => [apiKey, headers])).toEqual([
    ["k", { "x-a": "1" }],
    ["", {}]
  ])
})

test("the key of a listed provider is checked at its address before it is stored", async () => {
  const { server, discover, modelURL } = await open(/scripted/i)
  // Counts the PUT requests that the relay has seen; saving the key adds one.
  const stored = async () => (await server.relay.requests()).filter(({ method }) => method === "PUT").length
  // The answers are used in order: 401 for the first Enter, the network error for the second.
  discover.mockResolvedValueOnce({ error: "http", status: 401 }).mockResolvedValueOnce({ error: "network" })
  // The spaces around the key are trimmed before it is checked, so the call below has "wrong".
  await field("API 密钥").fill(" wrong ")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText(/密钥无效/)).toBeVisible()
  expect(discover.mock.calls).toEqual([[{ baseURL: modelURL, apiKey: "wrong", headers: {} }]])
  // A network error says nothing about the key itself, so the dialog offers to save it anyway.
  // Nothing is stored until that button is clicked, which takes the count from 0 to 1.
  await userEvent.keyboard("{Enter}")
  await expect.element(button("仍然保存")).toBeVisible()
  expect(await stored()).toBe(0)
  await button("仍然保存").click()
  await closed()
  expect(await stored()).toBe(1)
})

test("connecting a provider while an answer is running warns that this stops it", async () => {
  const { server, sync } = await open(/scripted/i)
  const warning = page.getByText(/会中断进行中的回答/)
  // `query` doesn't wait, so the form has to be there first; otherwise a missing warning would
  // prove nothing.
  await expect.element(field("API 密钥")).toBeVisible()
  expect(warning.query()).toBeNull()

  // The gate keeps the answer from finishing, so the session stays at work until something stops
  // it.
  await server.model.say(["开始", { gate: "never" }])
  const sessionID = await createSession(server, { title: "综述" })
  // `promptAsync` returns without the answer. Waiting for it here would block the test, as it
  // never ends.
  await server.client.session.promptAsync({ sessionID, parts: [{ type: "text", text: "写综述" }] })
  await expect.element(warning).toBeVisible()
  await field("API 密钥").fill("k")
  await userEvent.keyboard("{Enter}")
  await closed()
  // Since the answer can't end by itself, a session that is no longer working shows that
  // connecting stopped it.
  await expect.poll(() => sync().session.data.session_working(sessionID)).toBe(false)
})

test("a key entered in a conversation interrupts neither an answer nor a terminal, and is used at once", async () => {
  const server = await startServer()
  const { client, directory, model } = server
  const { baseURL = "" } = (await client.config.get()).data.provider!["scripted"]!.options!
  // The entry has no key, so the `Bearer k` seen at the end can only come from the dialog.
  const campus = { npm: "@ai-sdk/openai-compatible", options: { baseURL }, models: { m1: {} } }
  await client.global.config.update({ config: { provider: { campus } } })
  // Unlike in the other tests the dialog is given a directory, and here saving a key leaves
  // running work alone.
  const { show } = await openDialog(server, () => <DialogConnectProvider directory={() => directory} />, {
    fetch: fetchWith(async () => found)
  })
  await model.say(["开始", { gate: "never" }])
  const sessionID = await createSession(server, { title: "综述" })
  await client.session.promptAsync({ sessionID, parts: [{ type: "text", text: "写综述" }] })
  await client.pty.create({ command: "sleep", args: ["100"] })
  // Waits until the prompt has reached the model, so that an answer is really running when the key
  // is saved.
  await expect.poll(() => model.headers()).toHaveLength(1)

  await choice(/campus/).click()
  await field("API 密钥").fill("k")
  expect(page.getByText(/会中断进行中的回答/).query()).toBeNull()
  await userEvent.keyboard("{Enter}")
  await closed()
  expect((await client.pty.list()).data.map(({ status }) => status)).toEqual(["running"])
  expect((await client.session.status()).data[sessionID]?.type).toBe("busy")
  // This prompt runs in a session of its own while the first is still busy, and already carries
  // the new key.
  expect(await prompt(server, "campus", "m1")).toMatchObject({ authorization: "Bearer k" })

  // A provider's entry in the configuration restarts the folders.
  await show()
  await choice(/自定义服务商/).click()
  await expect.element(page.getByText(/关闭已打开的终端/)).toBeVisible()
})

test("changing a provider warns that this closes the terminals, unless only its name changes", async () => {
  const server = await startServer()
  const { client, directory } = server
  const campus = { name: "校内", options: { baseURL: "http://127.0.0.1:9/v1" }, models: { m1: {} } }
  const { data: config } = await client.global.config.update({ config: { provider: { campus } } })
  await client.pty.create({ command: "sleep", args: ["100"] })
  function Edit() {
    useProviders(() => directory)
    return <DialogEditProvider provider={editableProvider("campus", config)!} />
  }
  await openDialog(server, () => <Edit />)
  const warning = page.getByText(/关闭已打开的终端/)
  await field("接口地址").fill("http://127.0.0.1:9/v2")
  await expect.element(warning).toBeVisible()
  // Putting the address back removes the warning, so what counts is the difference from the stored
  // entry and not whether a field was touched. The new name alone then brings no warning.
  await field("接口地址").fill("http://127.0.0.1:9/v1")
  await field("显示名称").fill("校内模型")
  expect(warning.query()).toBeNull()
})

test("a wrong code shows an error at its field, and the right one connects", async () => {
  // Plays the provider's sign-in: the method "code" makes the dialog ask for a code, and the
  // callback accepts only `AB-12`. Other paths are forwarded before the body is read, as it can be
  // read only once.
  async function provider(input: RequestInfo | URL, init?: RequestInit) {
    const request = new Request(input, init)
    const path = new URL(request.url).pathname
    if (path === "/provider/auth") return Response.json({ scripted: [{ type: "oauth", label: "账号" }] })
    if (path.endsWith("/authorize")) return Response.json({ url: "https://a.org/", method: "code", instructions: "" })
    if (!path.endsWith("/callback")) return fetch(request)
    if ((await request.json()).code === "AB-12") return Response.json(true)
    return Response.json({ name: "ProviderAuthOauthCallbackFailed", data: {} }, { status: 400 })
  }
  await openDialog(await startServer(), () => <DialogConnectProvider />, { fetch: provider })
  await choice(/scripted/i).click()
  await field("账号授权码").fill("AB-13")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText("授权码有误或已过期。")).toBeVisible()
  await field("账号授权码").fill("AB-12")
  await userEvent.keyboard("{Enter}")
  await closed()
})

test("a sign-in asks only the questions that apply, and stops waiting when the dialog closes", async () => {
  // The answer `campus` rules out the question for the mail address and brings up the one for the
  // host, so the inputs sent have `kind` and `host` but no `mail`.
  const prompts = [
    { type: "select", key: "kind", message: "账号类型", options: [{ label: "机构", value: "campus" }] },
    { type: "text", key: "mail", message: "邮箱", when: { key: "kind", op: "neq", value: "campus" } },
    { type: "text", key: "host", message: "机构域名", when: { key: "kind", op: "eq", value: "campus" } }
  ]
  const asked: unknown[] = []
  const waits: AbortSignal[] = []
  async function provider(input: RequestInfo | URL, init?: RequestInit) {
    const request = new Request(input, init)
    const path = new URL(request.url).pathname
    if (path === "/provider/auth")
      return Response.json({
        scripted: [
          { type: "oauth", label: "账号登录 (Headless)", prompts },
          { type: "api", label: "" }
        ]
      })
    if (path.endsWith("/authorize")) {
      asked.push(await request.json())
      // The instructions have two colons and a trailing space, yet the dialog has to show just
      // `AB-12`.
      return Response.json({ url: "https://example.org/", method: "auto", instructions: "Step 1: code: AB-12 " })
    }
    if (!path.endsWith("/callback")) return fetch(request)
    waits.push(request.signal)
    // This never resolves and rejects only on an abort, so the sign-in keeps waiting until the
    // dialog cancels it.
    return new Promise<Response>((_, reject) => request.signal.addEventListener("abort", reject))
  }
  await openDialog(await startServer(), () => <DialogConnectProvider />, { fetch: provider })
  await choice(/scripted/i).click()
  // The second click of a double click must not answer the next question.
  await button(/账号登录/).dblClick()
  await button("机构").click()
  await field("机构域名").fill("example.edu")
  await userEvent.keyboard("{Enter}")
  await expect.element(field("确认码")).toHaveValue("AB-12")
  // `method` is the position in the list above, where the sign-in comes first. The single entry
  // also shows that the double click started no second authorization.
  expect(asked).toEqual([{ method: 0, inputs: { kind: "campus", host: "example.edu" } }])
  await expect.poll(() => waits.map(({ aborted }) => aborted)).toEqual([false])
  await userEvent.keyboard("{Escape}")
  await expect.poll(() => waits.map(({ aborted }) => aborted)).toEqual([true])
})
