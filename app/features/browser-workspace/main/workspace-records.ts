import { randomUUID } from 'node:crypto';
import type { BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import { resetTabToBlank } from './guest/tab-state';
import { createDefaultPreviewState } from './previews/read-saved-preview';
import type { WorkspaceIdentity } from './workspace-identity';

/** Creates a workspace without tabs. Its web pages store their data in a partition of their own. */
export function createBrowserWorkspaceRecord(
  identity: WorkspaceIdentity,
  projectId: string,
): BrowserWorkspaceRecord {
  const workspaceId = `bws_${randomUUID()}`;
  const createdAt = new Date().toISOString();
  return {
    workspaceId,
    projectId,
    ...identity,
    partition: `persist:browser-workspace-${workspaceId}`,
    tabs: [],
    activeTabId: null,
    previewConfig: null,
    previewRuntime: createDefaultPreviewState(),
    previewOpenRevision: 0,
    browserOpenRevision: 0,
    visible: false,
    createdAt,
    updatedAt: createdAt,
  };
}

export function copyTabWithoutPage(tab: BrowserTabRecord): BrowserTabRecord {
  const blank = { ...tab };
  resetTabToBlank(blank);
  return blank;
}

/** Returns the state of a workspace for the window, without the properties that only the main process needs. */
export function buildBrowserWorkspaceStateSnapshot(
  record: BrowserWorkspaceRecord,
): Omit<BrowserWorkspaceStateSnapshot, 'revision'> {
  const {
    canonicalProjectPath,
    tabs,
    createdAt: _created,
    updatedAt: _updated,
    ...shared
  } = record;
  return {
    ...shared,
    projectPath: canonicalProjectPath,
    tabs: tabs.map(({ viewReady: _ready, ...tab }) => tab),
  };
}
