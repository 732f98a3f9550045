/**
 * The part of the browser's own debugging protocol that this package speaks: what a call takes and answers, and what
 * the browser reports by itself. It is kept small on purpose, since the author's browser updates under us.
 */
export interface ProtocolCalls {
  "Browser.close"(): void;
  "Browser.getVersion"(): { product: string; userAgent: string };
  "Browser.getWindowBounds"(params: { windowId: number }): { bounds: WindowBounds };
  "Browser.getWindowForTarget"(params: { targetId: string }): { windowId: number; bounds: WindowBounds };
  /** Within the context, every permission that is not named is refused from now on; without one, to the origin. */
  "Browser.grantPermissions"(params: { permissions: string[]; browserContextId?: string; origin?: string }): void;
  "Browser.setDownloadBehavior"(params: { behavior: "deny" | "allow"; browserContextId?: string }): void;
  "Browser.setWindowBounds"(params: { windowId: number; bounds: Partial<WindowBounds> }): void;

  "DOM.enable"(): void;
  "DOM.getFileInfo"(params: { objectId: string }): { path: string };

  "Emulation.setDeviceMetricsOverride"(params: {
    width: number;
    height: number;
    deviceScaleFactor: number;
    mobile: boolean;
  }): void;

  "Emulation.getScreenInfos"(): { screenInfos: ScreenInfo[] };

  /** Lets the page believe that it has the focus. */
  "Emulation.setFocusEmulationEnabled"(params: { enabled: boolean }): void;

  "Emulation.setUserAgentOverride"(params: { userAgent: string }): void;

  "Fetch.continueRequest"(params: { requestId: string }): void;
  "Fetch.enable"(params: {
    patterns: { urlPattern: string; resourceType?: string; requestStage?: "Request" | "Response" }[];
  }): void;
  "Fetch.failRequest"(params: { requestId: string; errorReason: "Aborted" | "BlockedByClient" | "Failed" }): void;
  "Fetch.fulfillRequest"(params: {
    requestId: string;
    responseCode: number;
    responseHeaders: Header[];
    /** Base64 */
    body: string;
  }): void;
  /** Of a request that is paused with its answer, which has to be given or refused afterwards. */
  "Fetch.takeResponseBodyAsStream"(params: { requestId: string }): { stream: string };

  "Input.dispatchDragEvent"(params: {
    type: "dragEnter" | "dragOver" | "drop";
    x: number;
    y: number;
    data: { items: never[]; files: string[]; dragOperationsMask: number };
  }): void;
  "Input.dispatchKeyEvent"(params: {
    type: "rawKeyDown" | "keyUp";
    modifiers: number;
    key: string;
    code: string;
    windowsVirtualKeyCode: number;
  }): void;

  "IO.close"(params: { handle: string }): void;
  "IO.read"(params: { handle: string }): { data: string; base64Encoded?: boolean; eof: boolean };

  "Page.addScriptToEvaluateOnNewDocument"(params: { source: string }): void;
  "Page.bringToFront"(): void;
  "Page.captureScreenshot"(params: { format: "png" }): { data: string };
  "Page.close"(): void;
  "Page.crash"(): void;
  "Page.enable"(): void;
  /** Older browsers do not tell the zoom. */
  "Page.getLayoutMetrics"(): { cssVisualViewport: { zoom?: number } };
  "Page.handleJavaScriptDialog"(params: { accept: boolean }): void;
  "Page.navigate"(params: { url: string }): { errorText?: string };
  "Page.reload"(): void;
  /** Forgets every page but the one that is shown. */
  "Page.resetNavigationHistory"(): void;
  "Page.setLifecycleEventsEnabled"(params: { enabled: boolean }): void;
  "Page.stopLoading"(): void;

  "Runtime.addBinding"(params: { name: string }): void;
  "Runtime.callFunctionOn"(params: {
    objectId: string;
    functionDeclaration: string;
    arguments?: { value?: unknown }[];
    awaitPromise?: boolean;
    returnByValue?: boolean;
    silent?: boolean;
    userGesture?: boolean;
  }): EvaluationResult;
  "Runtime.enable"(): void;
  "Runtime.evaluate"(params: {
    expression: string;
    contextId?: number;
    awaitPromise?: boolean;
    returnByValue?: boolean;
    /** Lets the page do what a browser allows only after a click or a key. */
    userGesture?: boolean;
  }): EvaluationResult;
  "Runtime.releaseObject"(params: { objectId: string }): void;
  /** How much of the call stack is kept with each error that the page makes. */
  "Runtime.setMaxCallStackSizeToCapture"(params: { size: number }): void;

  "Target.attachToTarget"(params: { targetId: string; flatten: true }): { sessionId: string };
  "Target.closeTarget"(params: { targetId: string }): void;
  /** A profile of its own that lives in memory. Without a server it follows the system's proxy. */
  "Target.createBrowserContext"(params: { proxyServer?: string; proxyBypassList?: string }): {
    browserContextId: string;
  };
  "Target.createTarget"(params: {
    url: string;
    newWindow?: boolean;
    background?: boolean;
    windowState?: WindowState;
    browserContextId?: string;
  }): { targetId: string };
  "Target.disposeBrowserContext"(params: { browserContextId: string }): void;
  "Target.getTargets"(): { targetInfos: TargetInfo[] };
  "Target.setDiscoverTargets"(params: { discover: boolean }): void;
}

export interface ProtocolEvents {
  "Fetch.requestPaused": {
    requestId: string;
    request: { url: string };
    resourceType: string;
    frameId: string;
    redirectedRequestId?: string;
    /** Of an answer that has come. Without them the request is still to go out, or has failed. */
    responseStatusCode?: number;
    responseHeaders?: Header[];
    responseErrorReason?: string;
  };
  "Inspector.targetCrashed": Record<string, never>;
  "Page.frameClearedScheduledNavigation": { frameId: string };
  "Page.frameRequestedNavigation": { frameId: string };
  "Page.frameNavigated": { frame: { id: string; url: string; urlFragment?: string } };
  "Page.frameStartedNavigating": { frameId: string };
  "Page.frameStoppedLoading": { frameId: string };
  "Page.javascriptDialogOpening": { type: "alert" | "beforeunload" | "confirm" | "prompt"; hasBrowserHandler: boolean };
  "Page.lifecycleEvent": { frameId: string; name: string };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Page.loadEventFired": Record<string, never>;
  "Runtime.bindingCalled": { name: string; payload: string; executionContextId: number };
  "Runtime.executionContextCreated": {
    context: { id: number; origin: string; auxData?: { isDefault: boolean; frameId: string } };
  };
  "Target.detachedFromTarget": { sessionId: string };
  "Target.targetCreated": { targetInfo: TargetInfo };
  "Target.targetDestroyed": { targetId: string };
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: WindowState;
}

export interface ScreenInfo extends Omit<WindowBounds, "windowState"> {
  /** Without the desktop's own bars. */
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

export interface Header {
  name: string;
  value: string;
}

export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
  browserContextId?: string;
}

export interface EvaluationResult {
  result: { value?: unknown; objectId?: string };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}
