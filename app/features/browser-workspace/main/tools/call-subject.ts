import type {
  BrowserSubjectParams,
  BrowserSubjectResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { isLoopbackUrl } from '../../../../shared/loopback-url';
import { emptyBrowserError, normalizeAndValidateBrowserUrl } from '../../contract/browser-url';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { recipeLine } from '../previews/recipe/recipe-line';
import { type ToolTargets, validateInteractionUrl } from './tool-targets';

const originOf = (url: string): string => (URL.canParse(url) ? new URL(url).origin : '');

/** Pages of this computer are one site: a project's app may well have several servers. */
export const isOfSite = (url: string, site: string): boolean =>
  originOf(url) === site || (isLoopbackUrl(url) && isLoopbackUrl(site));

/** What a call would be about: only here is it known, and the user is asked by it. */
export function subjectOfCall(
  targets: ToolTargets,
  workspace: BrowserWorkspaceRecord,
  { conversationId, tabId, url: wanted }: BrowserSubjectParams,
): BrowserSubjectResult {
  const tab = targets.tabOfCall(workspace, { conversationId, tabId });
  const guest = tab && targets.guests.get(workspace.workspaceId, tab.tabId);
  const shown = [guest?.url(), tab?.url].find((url) => url && !validateInteractionUrl(url)) ?? '';
  const site = originOf(wanted ? (normalizeAndValidateBrowserUrl(wanted).url ?? '') : shown);
  return {
    success: true,
    error: emptyBrowserError(),
    site,
    isLocal: site === '' || isLoopbackUrl(site),
    previewCommand: recipeLine(workspace),
    tabId: tab?.tabId ?? '',
    pageUrl: shown,
  };
}
