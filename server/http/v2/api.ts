// The routes of the second runtime. They are loaded when somebody first asks for one.

import { NodeHttpServer } from "@effect/platform-node"
import { Layer } from "effect"
import { HttpApiBuilder } from "effect/http-api"
import { api } from "#server/http/route.ts"
import { IntegrationGroup, IntegrationHandlers } from "#server/http/routes/v2/integration.ts"
import { LocationGroup, LocationHandlers } from "#server/http/routes/v2/location.ts"
import { ProviderGroup, ProviderHandlers } from "#server/http/routes/v2/provider.ts"
import { RegistryGroup, RegistryHandlers } from "#server/http/routes/v2/registry.ts"
import { LocationMiddleware } from "#server/http/v2/location.ts"

export const SecondHttpApi = api.add(IntegrationGroup, LocationGroup, ProviderGroup, RegistryGroup)

export const secondRoutes = HttpApiBuilder.layer(SecondHttpApi).pipe(
  Layer.provide([IntegrationHandlers, LocationHandlers, ProviderHandlers, RegistryHandlers]),
  Layer.provide([LocationMiddleware.layer, NodeHttpServer.layerHttpServices])
)
