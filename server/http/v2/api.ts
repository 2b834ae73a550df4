// The routes of the second runtime. They are loaded when somebody first asks for one.

import { NodeHttpServer } from "@effect/platform-node"
import { Layer } from "effect"
import { HttpApiBuilder } from "effect/http-api"
import { api } from "#server/http/route.ts"
import { LocationGroup, LocationHandlers } from "#server/http/routes/v2/location.ts"
import { LocationMiddleware } from "#server/http/v2/location.ts"

export const SecondHttpApi = api.add(LocationGroup)

export const secondRoutes = HttpApiBuilder.layer(SecondHttpApi).pipe(
  Layer.provide([LocationHandlers]),
  Layer.provide([LocationMiddleware.layer, NodeHttpServer.layerHttpServices])
)
