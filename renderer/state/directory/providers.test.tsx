/*
 * Mounts the directory layout in a test router against a started server, and watches the address
 * together with the directory that reaches the children. It covers both corrections of the
 * address: the rewriting of a directory's spelling and the retreat from a segment that can't be
 * decoded.
 */
import { useLocation, useNavigate } from "@solidjs/router"
import { expect, test } from "vitest"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { Layout } from "#renderer/state/directory/providers.tsx"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { mount } from "#renderer/test/platform.tsx"
import { TestRouter } from "#renderer/test/router.tsx"
import { startServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

test("an address is changed to the server's spelling of its directory, and an invalid one leads to the start page", async () => {
  const server = await startServer()
  let router!: { location: ReturnType<typeof useLocation>; navigate: ReturnType<typeof useNavigate> }
  // Renders the directory from the context, so the text of the container shows what the children
  // receive.
  const Directory = () => <>{useData().directory}</>
  function Page() {
    router = { location: useLocation(), navigate: useNavigate() }
    return (
      <ModelsProvider>
        <Layout>
          <Directory />
        </Layout>
      </ModelsProvider>
    )
  }
  // The trailing `/.` names the same directory in another spelling. The query must survive the
  // rewriting.
  const view = () => (
    <TestRouter href={`/${base64Encode(`${server.directory}/.`)}/session?prompt=1`}>
      <Page />
    </TestRouter>
  )
  const { container } = await mount(view, { wrapper: connectedTo(server) })
  const shown = () => [router.location.pathname + router.location.search, container.textContent]
  await expect.poll(shown).toEqual([`/${base64Encode(server.directory)}/session?prompt=1`, server.directory])

  router.navigate("/nonsense/session")
  await expect.poll(shown).toEqual(["/", ""])
  // One toast with no repeats shows that the redirect reported the error just once.
  expect(toasts().map((toast) => [toast.options().variant, toast.repeats()])).toEqual([["error", 0]])
})
