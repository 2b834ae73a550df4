/*
 * Maps addresses to pages for two designs, of which one is chosen when the routes are created.
 * Both share the start page at "/" and send unknown addresses there. They differ in how they treat
 * addresses that begin with a directory: one redirects them to a session or draft, the other
 * renders them directly.
 */
import { Navigate, Route, type RouteSectionProps } from "@solidjs/router"
import { lazy, type ParentComponent, Show, untrack } from "solid-js"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { ClassicDraftRedirect, ClassicTargetRedirect } from "#renderer/session/route/classic/redirects.tsx"
import { DraftRoute } from "#renderer/session/route/draft.tsx"
import { ConversationEntry } from "#renderer/session/route/entry.tsx"
import { DirectoryDraftRoute, LegacySessionRedirect } from "#renderer/session/route/legacy.tsx"
import { TargetSessionRoute } from "#renderer/session/route/target.tsx"
import { Layout } from "#renderer/state/directory/providers.tsx"

/**
 * The classic pages are loaded on demand, so the other design doesn't have to fetch them at
 * startup.
 */
const ClassicDirectory = lazy(() => import("#renderer/session/route/classic/directory.tsx"))
const ClassicSessionRoute = lazy(() => import("#renderer/session/route/classic/session.tsx"))

/**
 * Reads the setting only once, because each design has a router of its own. `classicLayout` wraps the classic routes.
 */
export function Routes(props: { classicLayout: ParentComponent }) {
  const { general } = useSettings()
  return (
    <Show when={untrack(general.newLayoutDesigns)} fallback={<ClassicRoutes layout={props.classicLayout} />}>
      <TargetRoutes />
    </Show>
  )
}

/**
 * For example, "/abc/session/42" is redirected to the address of session 42, while "/abc" and
 * "/abc/session" get the directory's layout and open a draft.
 */
const TargetRoutes = () => (
  <>
    <Route path="/" component={ConversationEntry} />
    <Route path="/new-session" component={DraftRoute} />
    <Route path="/server/:serverKey/session/:id" component={TargetSessionRoute} />
    {/* Must come before the nested route, which matches the same address. */}
    <Route path="/:dir/session/:id" component={LegacySessionRedirect} />
    <Route path="/:dir" component={(route: RouteSectionProps) => <Layout>{route.children}</Layout>}>
      <Route path={["/", "/session"]} component={DirectoryDraftRoute} />
    </Route>
    <Route path="*" component={StartRedirect} />
  </>
)

/**
 * "/abc" leads to the relative address "session", so to "/abc/session". The optional `id` lets
 * that match the session route without a session.
 */
const ClassicRoutes = (props: { layout: ParentComponent }) => (
  <Route component={props.layout}>
    <Route path="/" component={ConversationEntry} />
    <Route path="/new-session" component={ClassicDraftRedirect} />
    <Route path="/server/:serverKey/session/:id" component={ClassicTargetRedirect} />
    <Route path="/:dir" component={ClassicDirectory}>
      <Route path="/" component={() => <Navigate href="session" />} />
      <Route path="/session/:id?" component={ClassicSessionRoute} />
    </Route>
    <Route path="*" component={StartRedirect} />
  </Route>
)

const StartRedirect = () => <Navigate href="/" />
