import { Navigate, Route, type RouteSectionProps } from "@solidjs/router"
import { Layout } from "#renderer/state/directory/providers.tsx"
import { DraftRoute } from "./draft.tsx"
import { ConversationEntry } from "./entry.tsx"
import { DirectoryDraftRoute, LegacySessionRedirect } from "./legacy.tsx"
import { TargetSessionRoute } from "./target.tsx"

export const Routes = () => (
  <>
    <Route path="/" component={ConversationEntry} />
    <Route path="/new-session" component={DraftRoute} />
    <Route path="/server/:serverKey/session/:id" component={TargetSessionRoute} />
    <Route path="/:dir/session/:id" component={LegacySessionRedirect} />
    <Route path="/:dir" component={(route: RouteSectionProps) => <Layout>{route.children}</Layout>}>
      <Route path={["/", "/session"]} component={DirectoryDraftRoute} />
    </Route>
    <Route path="*" component={() => <Navigate href="/" />} />
  </>
)
