import { createMemoryHistory, MemoryRouter, Route } from "@solidjs/router"
import { type ParentProps, Suspense, untrack } from "solid-js"

const PATHS = ["/", "/new-session", "/server/:serverKey/session/:id", "/:dir/session/:id?", "*rest"]

/** The application's routes without its pages. The children are rendered on every route. */
export function TestRouter(props: ParentProps<{ href?: string | undefined }>) {
  const history = createMemoryHistory()
  history.set({ value: untrack(() => props.href) ?? "/", replace: true })
  return (
    <>
      {/* Solid supports transitions only after the first Suspense was created. */}
      <Suspense>{null}</Suspense>
      <MemoryRouter history={history} root={() => props.children}>
        <Route path={PATHS} component={() => null} />
      </MemoryRouter>
    </>
  )
}
