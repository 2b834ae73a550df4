// The preload script of every main window. It runs in an isolated world before the page.

import { contextBridge, ipcRenderer, webUtils } from "electron"
import { createApi } from "#desktop/shell/bridge/api.ts"

const api = createApi(ipcRenderer, (file) => webUtils.getPathForFile(file))
contextBridge.exposeInMainWorld("api", api)
