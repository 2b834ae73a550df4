// Runs in every main window before its page, in a world of its own.

import { contextBridge, ipcRenderer, webUtils } from "electron"
import { createApi } from "#desktop/shell/bridge/api.ts"

const api = createApi(ipcRenderer, (file) => webUtils.getPathForFile(file))
contextBridge.exposeInMainWorld("api", api)
