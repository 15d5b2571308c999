import { buildChannelApi } from '../../../bridge/channel-api';
import type { BridgeEndpoint } from '../../../bridge/endpoint';
import { BROWSER_ANNOTATION_IPC } from '../contract/annotations';
import { BROWSER_WORKSPACE_IPC } from '../contract/browser-workspace';

/**
 * Builds the API with which the window controls the built-in browser. In its names, "web view" stands for a guest page:
 * a page that is open in this browser.
 */
export function buildBrowserWorkspaceApi(endpoint: BridgeEndpoint) {
  const {
    registerGuest,
    unregisterGuest,
    updateGuestViewport,
    envRequestChanged,
    stateChanged,
    guestInteraction,
    wishRefused,
    previewStateChanged,
    ...operations
  } = buildChannelApi(endpoint, BROWSER_WORKSPACE_IPC);
  return {
    ...operations,
    registerWebView: registerGuest,
    unregisterWebView: unregisterGuest,
    updateWebViewViewport: updateGuestViewport,
    onEnvRequestChanged: envRequestChanged,
    onStateChanged: stateChanged,
    onGuestInteraction: guestInteraction,
    onWishRefused: wishRefused,
    onPreviewStateChanged: previewStateChanged,
    annotations: buildChannelApi(endpoint, BROWSER_ANNOTATION_IPC),
  };
}
