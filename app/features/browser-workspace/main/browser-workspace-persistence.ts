import { rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getRecordOrEmptyObject, isRecord } from '../../../../base/common/is-record';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../base/node/private-file';
import { removeLeftoverTemporaryFiles } from '../../../../base/node/verified-file';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import { persistCloudPreviewReferences } from './cloud-preview-references';
import { createPreviewUrlMatcher } from './preview-addresses';
import { readSavedPreviewConfig, readSavedPreviewRuntime } from './previews/read-saved-preview';
import { copyTabWithoutPage } from './workspace-records';

const VERSION = 1;
const UNKNOWN_TIME = new Date(0).toISOString();

/** The saved data of previews, which is validated by `PreviewService`. */
export interface SavedEnvRecords {
  pendingEnvRequests: unknown[];
  pendingEnvResumptions: unknown[];
  secretSources: unknown[];
}

interface BrowserWorkspaceStore extends SavedEnvRecords {
  workspaces: BrowserWorkspaceRecord[];
  conversationWorkspaceMap: Record<string, string>;
  conversationWorkspaceAccessedAt: Record<string, string>;
  restingConversations: string[];
}

const defaultStore = (): BrowserWorkspaceStore => ({
  workspaces: [],
  conversationWorkspaceMap: {},
  conversationWorkspaceAccessedAt: {},
  restingConversations: [],
  pendingEnvRequests: [],
  pendingEnvResumptions: [],
  secretSources: [],
});

const textOf = (value: unknown, defaultValue = ''): string =>
  typeof value === 'string' ? value : defaultValue;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textsOf = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(getRecordOrEmptyObject(value)).filter((entry): entry is [string, string] => {
      return typeof entry[1] === 'string';
    }),
  );

/** Restores a saved tab. Returns an empty array if the data is invalid, so that `flatMap` skips the tab. */
function readTab(saved: unknown): BrowserTabRecord[] {
  const tab = getRecordOrEmptyObject(saved);
  const tabId = textOf(tab.tabId);
  if (!tabId) return [];
  return [
    {
      tabId,
      url: textOf(tab.url),
      title: textOf(tab.title),
      faviconUrl: textOf(tab.faviconUrl) || null,
      // The tab counts as loading, because its page is loaded as soon as the window creates the guest page.
      isLoading: textOf(tab.url) !== '',
      canGoBack: Boolean(tab.canGoBack),
      canGoForward: Boolean(tab.canGoForward),
      lastActiveAt: textOf(tab.lastActiveAt, UNKNOWN_TIME),
      loadErrorCode: textOf(tab.loadErrorCode),
      loadErrorMessage: textOf(tab.loadErrorMessage),
      viewReady: false,
      conversationId: textOf(tab.conversationId) || null,
    },
  ];
}

/**
 * Restores a saved workspace. Its development server is no longer running, so tabs with the server's address become
 * blank.
 */
function hydrateBrowserWorkspaceRecord(saved: unknown): BrowserWorkspaceRecord {
  const workspace = getRecordOrEmptyObject(saved);
  const previewConfig = readSavedPreviewConfig(workspace.previewConfig);
  const previewRuntime = readSavedPreviewRuntime(workspace.previewRuntime);
  const previewAddress = textOf(workspace.previewAddress) || undefined;
  const isOfPreview = createPreviewUrlMatcher({ previewConfig, previewRuntime, previewAddress });
  const tabs = listOf(workspace.tabs)
    .flatMap(readTab)
    .map((tab) => (isOfPreview(tab.url) ? copyTabWithoutPage(tab) : tab));
  const active = tabs.find(({ tabId }) => tabId === workspace.activeTabId) ?? tabs[0];
  return {
    workspaceId: textOf(workspace.workspaceId),
    workspaceKey: textOf(workspace.workspaceKey),
    projectId: textOf(workspace.projectId),
    canonicalProjectPath: textOf(workspace.canonicalProjectPath) || null,
    degraded: Boolean(workspace.degraded),
    partition: textOf(workspace.partition),
    tabs,
    activeTabId: active?.tabId ?? null,
    previewConfig,
    previewRuntime,
    previewAddress,
    hasMovedPreview: Boolean(workspace.hasMovedPreview),
    // Whether tabs were moved here from another workspace. Since the application was restarted, these tabs no longer
    // have that workspace's cookies.
    hasMovedPages: listOf(workspace.tabs).some(
      (tab) => textOf(getRecordOrEmptyObject(tab).partition) !== '',
    ),
    previewOpenRevision: 0,
    browserOpenRevision: 0,
    visible: Boolean(workspace.visible),
    createdAt: textOf(workspace.createdAt, UNKNOWN_TIME),
    updatedAt: textOf(workspace.updatedAt, UNKNOWN_TIME),
  };
}

/** Parses the file with the saved workspaces. Throws an error if its format isn't supported. */
function parseStore(content: string): BrowserWorkspaceStore {
  const store: unknown = JSON.parse(content);
  if (!isRecord(store) || store.version !== VERSION || !Array.isArray(store.workspaces)) {
    throw new Error('The file has an unknown format or version.');
  }
  return {
    workspaces: store.workspaces.map(hydrateBrowserWorkspaceRecord),
    conversationWorkspaceMap: textsOf(store.conversationWorkspaceMap),
    conversationWorkspaceAccessedAt: textsOf(store.conversationWorkspaceAccessedAt),
    restingConversations: listOf(store.restingConversations).map(String),
    pendingEnvRequests: listOf(store.pendingEnvRequests),
    pendingEnvResumptions: listOf(store.pendingEnvResumptions),
    secretSources: listOf(store.secretSources),
  };
}

/** Removes properties that are only valid while the application is running. */
function toSaved(record: BrowserWorkspaceRecord) {
  const {
    previewOpenRevision: _preview,
    browserOpenRevision: _browser,
    hasMovedPages: _pages,
    ...saved
  } = record;
  return {
    ...saved,
    tabs: record.tabs.map(({ viewReady: _ready, ...tab }) => tab),
    previewRuntime: { ...record.previewRuntime, logsTail: [] },
  };
}

/** Reads and writes the file in which all browser workspaces are saved. */
export class BrowserWorkspacePersistence {
  private readonly path: string;

  constructor(userDataPath: string) {
    this.path = join(userDataPath, 'browser-workspaces', 'state.json');
  }

  /**
   * Reads the saved workspaces. A damaged file is renamed and replaced. Throws an error if the file can't be read at
   * all.
   */
  async read(): Promise<BrowserWorkspaceStore> {
    await removeLeftoverTemporaryFiles(this.path);
    const content = await readFileIfPresent(this.path);
    if (content === null) return defaultStore();
    try {
      return parseStore(content);
    } catch (error) {
      const damagedPath = `${this.path}.damaged-${Date.now()}`;
      await rename(this.path, damagedPath);
      console.warn(
        `[browser-workspace] The saved tabs could not be read. The damaged file was renamed to ${damagedPath}.`,
        error,
      );
      return defaultStore();
    }
  }

  async write({ workspaces, ...others }: BrowserWorkspaceStore): Promise<void> {
    const store = { version: VERSION, workspaces: workspaces.map(toSaved), ...others };
    await ensurePrivateDirectory(dirname(this.path));
    await writePrivateFileAtomically(
      this.path,
      JSON.stringify(store, persistCloudPreviewReferences, 2),
    );
  }
}
