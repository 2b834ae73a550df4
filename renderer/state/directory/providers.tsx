// The contexts that a page needs to show a project directory.

import { useLocation, useNavigate, useParams } from "@solidjs/router"
import {
  type Accessor,
  type ComponentProps,
  createEffect,
  createMemo,
  on,
  onCleanup,
  type ParentProps,
  Show
} from "solid-js"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { DataProvider } from "#renderer/state/directory/data.ts"
import { LocalProvider } from "#renderer/state/model/local.ts"
import { decodeSegment, legacySessionHref, sessionHref } from "#renderer/state/route/address.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

interface DirectoryDataProps extends Pick<ComponentProps<typeof DataProvider>, "renderAssistantMeta"> {
  directory: string | Accessor<string>
  /** Set for addresses that contain the server instead of the directory. */
  server?: Accessor<string | undefined> | undefined
  /**
   * Only its presence matters here: with a draft, the address isn't rewritten to the server's
   * spelling.
   */
  draftID?: string | undefined
}

/** The component for the route "/:dir". */
export function Layout(props: ParentProps<Pick<DirectoryDataProps, "renderAssistantMeta">>) {
  const params = useParams<{ dir?: string }>()
  const navigate = useNavigate()
  const { t } = useLanguage()
  const directory = createMemo(() => decodeSegment(params.dir))
  // Holds the raw segment only if it couldn't be decoded. Without a segment it is undefined too,
  // so the effect below stays idle.
  const invalidSegment = createMemo(() => (directory() ? undefined : params.dir))

  // `on` tracks the segment alone, so a change of language doesn't show the toast again.
  createEffect(
    on(invalidSegment, (segment) => {
      if (!segment) return
      showToast({ variant: "error", title: t("common.requestFailed"), description: t("directory.error.invalidUrl") })
      // Replaces the history entry; otherwise going back would return to the invalid address and
      // redirect again.
      navigate("/", { replace: true })
    })
  )

  return (
    <Show when={directory()} keyed>
      {(directory) => (
        <SDKProvider directory={directory}>
          <DirectoryDataProvider directory={directory} renderAssistantMeta={props.renderAssistantMeta}>
            {props.children}
          </DirectoryDataProvider>
        </SDKProvider>
      )}
    </Show>
  )
}

/** The children stay mounted when the session changes, and are created again for another directory. */
export function DirectoryDataProvider(props: ParentProps<DirectoryDataProps>) {
  const params = useParams<{ id?: string }>()
  const navigate = useNavigate()
  const sync = useSync()
  const directory = createMemo(() => (typeof props.directory === "string" ? props.directory : props.directory()))

  // Links keep the form of the current address: with a server they name the server, otherwise the
  // directory. Both are read at the time of the call, so a link follows later changes.
  function hrefOf(sessionID: string) {
    const server = props.server?.()
    return server ? sessionHref(server, sessionID) : legacySessionHref(directory(), sessionID)
  }

  // Undefined switches the rewriting off for drafts and for addresses with a server, as those
  // don't contain the directory.
  const routedDirectory = () => (props.draftID || props.server ? undefined : directory())
  useReportedDirectory(routedDirectory)
  useRoutedSession()

  // Only the directory is the key. The session id is passed as a reactive prop, so the context
  // reports a new session without creating the children again.
  return (
    <Show when={directory()} keyed>
      {(directory) => (
        <DataProvider
          data={sync().data}
          directory={directory}
          sessionID={params.id}
          onSessionHref={hrefOf}
          onNavigateToSession={(sessionID) => navigate(hrefOf(sessionID))}
          renderAssistantMeta={props.renderAssistantMeta}
        >
          <LocalProvider>{props.children}</LocalProvider>
        </DataProvider>
      )}
    </Show>
  )
}

/**
 * Changes the address to the server's spelling of the path, with symlinks resolved, because its events contain that.
 */
function useReportedDirectory(routedDirectory: Accessor<string | undefined>) {
  const location = useLocation()
  const navigate = useNavigate()
  const sync = useSync()
  createEffect(() => {
    const directory = routedDirectory()
    const reportedDirectory = sync().data.path.directory
    // Waits until the server has reported a path. The comparison also ends the cycle: once the
    // address has the reported spelling, the next run stops here.
    if (!directory || !reportedDirectory || reportedDirectory === directory) return
    const prefix = `/${base64Encode(directory)}`
    // The user may have gone to another page by the time the server reports its path, and that
    // address must be left alone.
    if (!location.pathname.startsWith(prefix)) return
    // Keeps all that follows the directory: `/old/session?prompt=1` gives `/session?prompt=1`,
    // which is then put behind the new segment.
    const rest = location.pathname.slice(prefix.length) + location.search + location.hash
    navigate(`/${base64Encode(reportedDirectory)}${rest}`, { replace: true })
  })
}

/**
 * Keeps the session in the address pinned and loads it. A change of session, server or sync runs
 * the effect again.
 */
function useRoutedSession() {
  const params = useParams<{ id?: string }>()
  const server = useServerSync()
  const sync = useSync()
  const sessionID = createMemo(() => params.id)
  createEffect(
    on([sessionID, server, sync], ([id, server, sync]) => {
      if (!id) return
      server.session.pin(id)
      // Runs before the next run of the effect and on disposal. It uses the id and server of this
      // run, so exactly what was pinned is released.
      onCleanup(() => server.session.unpin(id))
      // Not awaited: a failure is logged, and the session stays pinned until the cleanup.
      sync.session.sync(id).catch(logFailure(`load the session ${id}`))
    })
  )
}
