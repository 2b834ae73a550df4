// A window that is connected to a real server, with all its state and without a view.

import { useLocation, useNavigate } from "@solidjs/router"
import type { ParentProps } from "solid-js"
import { expect } from "vitest"
import type { Platform } from "#renderer/platform/platform.ts"
import { CommentsProvider } from "#renderer/state/directory/comments.ts"
import { DirectoryDataProvider } from "#renderer/state/directory/providers.tsx"
import { FileProvider } from "#renderer/state/file/file.ts"
import { LayoutProvider } from "#renderer/state/layout/layout.ts"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { NotificationProvider } from "#renderer/state/notification/notification.ts"
import { PermissionProvider } from "#renderer/state/permission/permission.ts"
import { sessionHref } from "#renderer/state/route/address.ts"
import { TabsProvider } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { TestRouter } from "#renderer/test/router.tsx"
import type { TestServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

/** A `wrapper` for `mount`, with all providers of a session's page. */
export function pageOn(server: TestServer, href?: string) {
  // Made once for each call of `pageOn`, outside the returned component, so that rendering the
  // component doesn't make another one.
  const Connected = connectedTo(server)
  // The key and the directory are passed as functions, because the providers below take accessors
  // and not plain values.
  const key = () => ServerConnection.key(server.connection)
  const directory = () => server.directory
  // The order matters, as a provider can use only those around it. The connection and the router
  // enclose all the state, and the children come innermost, where every provider is available.
  return (props: ParentProps) => (
    <Connected>
      <TestRouter href={href}>
        <TabsProvider>
          <PermissionProvider>
            <NotificationProvider>
              <LayoutProvider>
                <ModelsProvider directory={directory}>
                  <DirectoryDataProvider directory={directory} server={key}>
                    <FileProvider>
                      <CommentsProvider>{props.children}</CommentsProvider>
                    </FileProvider>
                  </DirectoryDataProvider>
                </ModelsProvider>
              </LayoutProvider>
            </NotificationProvider>
          </PermissionProvider>
        </TabsProvider>
      </TestRouter>
    </Connected>
  )
}

/** Resolves to the result of `use` after the directory has loaded. */
export async function openPage<T extends object>(
  server: TestServer,
  use: () => T,
  platform: Platform = createTestPlatform()
) {
  // Runs inside the providers, so `use` may call any hook of a page. The spread reads getters
  // once, so values that should stay current must be functions. `sync`, `location` and `navigate`
  // replace members of the same name.
  const create = () => ({ ...use(), sync: useSync(), location: useLocation(), navigate: useNavigate() })
  const { value, unmount } = await mountValue(create, { platform, wrapper: pageOn(server) })
  // Mounting resolves as soon as the hooks have run, when the directory may still be loading.
  await expect.poll(() => value.sync().data.status).toBe("complete")

  async function show(sessionID: string) {
    value.navigate(sessionHref(ServerConnection.key(server.connection), sessionID))
    // Waits for the address only. The session's messages may arrive later, so a test that needs
    // them has to wait for them too.
    await expect.poll(() => value.location.pathname).toContain(sessionID)
  }
  return { ...value, show, unmount }
}

/**
 * Returns just the ID. The client is read from `server` at the time of the call, so this also
 * works after `crash`, which puts a new client there. A refused request rejects, because the
 * client is created with `throwOnError`.
 */
export const createSession = async (server: TestServer, session: { title?: string; parentID?: string } = {}) =>
  (await server.client.session.create(session)).data.id

/** Resolves when the turn has ended. */
export const prompt = (server: TestServer, sessionID: string) =>
  server.client.session.prompt({ sessionID, parts: [{ type: "text", text: "请继续" }] })
