/*
 * Accepts any path and renders nothing for it by itself.
 */
import { Route } from "@solidjs/router"

export const Routes = () => <Route path="*" component={() => null} />
