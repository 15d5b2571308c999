import type {
  BrowserSubjectParams,
  BrowserSubjectResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { isLoopbackUrl } from '../../../../shared/loopback-url';
import { emptyBrowserError, normalizeAndValidateBrowserUrl } from '../../contract/browser-url';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { formatPreviewCommand } from '../previews/configuration/format-preview-command';
import { type ToolTargets, validateInteractionUrl } from './tool-targets';

const originOf = (url: string): string => (URL.canParse(url) ? new URL(url).origin : '');

/**
 * Returns whether the URL belongs to the site. All local pages count as one site, because a project's app may consist
 * of several servers.
 */
export const isSameOriginOrBothLocal = (url: string, otherOrigin: string): boolean =>
  originOf(url) === otherOrigin || (isLoopbackUrl(url) && isLoopbackUrl(otherOrigin));

/**
 * Returns details about the page that a tool call would use, such as its site. The agent runtime shows them when it
 * asks the user for permission.
 */
export function getPageDetailsForPermissionPrompt(
  targets: ToolTargets,
  workspace: BrowserWorkspaceRecord,
  { conversationId, tabId, url: requestedUrl }: BrowserSubjectParams,
): BrowserSubjectResult {
  const tab = targets.findTabOfCall(workspace, { conversationId, tabId });
  const guest = tab && targets.guests.get(workspace.workspaceId, tab.tabId);
  // Omits the URL of a page that agents may not use, for which `validateInteractionUrl` returns an error.
  const currentUrl =
    [guest?.url(), tab?.url].find((url) => url && !validateInteractionUrl(url)) ?? '';
  const site = originOf(
    requestedUrl ? (normalizeAndValidateBrowserUrl(requestedUrl).url ?? '') : currentUrl,
  );
  return {
    success: true,
    error: emptyBrowserError(),
    site,
    isLocal: site === '' || isLoopbackUrl(site),
    previewCommand: formatPreviewCommand(workspace),
    tabId: tab?.tabId ?? '',
    pageUrl: currentUrl,
  };
}
