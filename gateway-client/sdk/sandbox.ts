import { sandboxCreate } from "../funcs/sandboxCreate.ts";
import { sandboxDownloadArchive } from "../funcs/sandboxDownloadArchive.ts";
import { sandboxDownloadFile } from "../funcs/sandboxDownloadFile.ts";
import { sandboxGet } from "../funcs/sandboxGet.ts";
import { sandboxGetBrowserUrl } from "../funcs/sandboxGetBrowserUrl.ts";
import { sandboxGetPricing } from "../funcs/sandboxGetPricing.ts";
import { sandboxGetUrl } from "../funcs/sandboxGetUrl.ts";
import { sandboxGetWorkspace } from "../funcs/sandboxGetWorkspace.ts";
import { sandboxList } from "../funcs/sandboxList.ts";
import { sandboxProxyBrowserPortRequest } from "../funcs/sandboxProxyBrowserPortRequest.ts";
import { sandboxRunCode } from "../funcs/sandboxRunCode.ts";
import { sandboxRunCommand } from "../funcs/sandboxRunCommand.ts";
import { sandboxSetPricing } from "../funcs/sandboxSetPricing.ts";
import { sandboxTerminate } from "../funcs/sandboxTerminate.ts";
import { sandboxUploadArchive } from "../funcs/sandboxUploadArchive.ts";
import { sandboxUploadFile } from "../funcs/sandboxUploadFile.ts";
import { group } from "../lib/group.ts";
import { Environments } from "./environments.ts";
import { Github } from "./github.ts";

/** Sessions on machines of the gateway, and their workspaces. */
export class Sandbox extends group({
  github: Github,
  environments: Environments,
  getPricing: sandboxGetPricing,
  create: sandboxCreate,
  list: sandboxList,
  get: sandboxGet,
  setPricing: sandboxSetPricing,
  getBrowserUrl: sandboxGetBrowserUrl,
  getUrl: sandboxGetUrl,
  proxyBrowserPortRequest: sandboxProxyBrowserPortRequest,
  runCommand: sandboxRunCommand,
  runCode: sandboxRunCode,
  terminate: sandboxTerminate,
  getWorkspace: sandboxGetWorkspace,
  downloadFile: sandboxDownloadFile,
  uploadFile: sandboxUploadFile,
  downloadArchive: sandboxDownloadArchive,
  uploadArchive: sandboxUploadArchive,
}) {}
