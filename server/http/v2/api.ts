// The routes of the second runtime, which are loaded on their first request.

import { NodeHttpServer } from "@effect/platform-node"
import { Layer } from "effect"
import { HttpApiBuilder } from "effect/http-api"
import { PtyConnectAuthorization } from "#server/http/front/ticket.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api } from "#server/http/route.ts"
import { EventGroupV2, EventHandlersV2 } from "#server/http/routes/v2/event.ts"
import { FileGroupV2, FileHandlersV2 } from "#server/http/routes/v2/file.ts"
import { IntegrationGroup, IntegrationHandlers } from "#server/http/routes/v2/integration.ts"
import { LocationGroup, LocationHandlers } from "#server/http/routes/v2/location.ts"
import { MessageGroupV2, MessageHandlersV2 } from "#server/http/routes/v2/message.ts"
import { PermissionGroupV2, PermissionHandlersV2 } from "#server/http/routes/v2/permission.ts"
import { ProviderGroup, ProviderHandlers } from "#server/http/routes/v2/provider.ts"
import {
  LocationFolderMiddleware,
  PtyConnectGroupV2,
  PtyConnectHandlersV2,
  PtyGroupV2,
  PtyHandlersV2
} from "#server/http/routes/v2/pty.ts"
import { QuestionGroupV2, QuestionHandlersV2 } from "#server/http/routes/v2/question.ts"
import { RegistryGroup, RegistryHandlers } from "#server/http/routes/v2/registry.ts"
import { SessionGroupV2, SessionHandlersV2 } from "#server/http/routes/v2/session.ts"
import { LocationFilesMiddleware, LocationMiddleware } from "#server/http/v2/location.ts"
import { SessionLocationMiddleware, SharedMiddleware } from "#server/http/v2/session-location.ts"

export const SecondHttpApi = api.add(
  EventGroupV2,
  FileGroupV2,
  IntegrationGroup,
  LocationGroup,
  MessageGroupV2,
  PermissionGroupV2,
  ProviderGroup,
  PtyGroupV2,
  PtyConnectGroupV2,
  QuestionGroupV2,
  RegistryGroup,
  SessionGroupV2
)

export const secondRoutes = HttpApiBuilder.layer(SecondHttpApi).pipe(
  Layer.provide([
    EventHandlersV2,
    FileHandlersV2,
    IntegrationHandlers,
    LocationHandlers,
    MessageHandlersV2,
    PermissionHandlersV2,
    ProviderHandlers,
    PtyHandlersV2,
    PtyConnectHandlersV2,
    QuestionHandlersV2,
    RegistryHandlers,
    SessionHandlersV2
  ]),
  Layer.provide([
    InstanceContextMiddleware.layer,
    LocationFilesMiddleware.layer,
    LocationFolderMiddleware.layer,
    LocationMiddleware.layer,
    PtyConnectAuthorization.layer,
    SessionLocationMiddleware.layer,
    SharedMiddleware.layer,
    NodeHttpServer.layerHttpServices
  ])
)
