import { createMemoryHistory, MemoryRouter, Route } from "@solidjs/router"
import { type ParentProps, Suspense, untrack } from "solid-js"

const PATHS = ["/", "/new-session", "/server/:serverKey/session/:id", "/:dir/session/:id?", "*rest"]

/** The application's addresses without its pages: the children stand around every route. */
export function TestRouter(props: ParentProps<{ href?: string | undefined }>) {
  const history = createMemoryHistory()
  history.set({ value: untrack(() => props.href) ?? "/", replace: true })
  return (
    <>
      {/* Transitions exist only once a Suspense has been made. */}
      <Suspense>{null}</Suspense>
      <MemoryRouter history={history} root={() => props.children}>
        <Route path={PATHS} component={() => null} />
      </MemoryRouter>
    </>
  )
}
