/*
 * Holds the open file tabs in a snapshot store and turns requests to open, select or close a file
 * into new states. The pure functions of file-tabs compute each next state from the current one,
 * and the store tells its listeners. The methods that open project files need a place, which enter
 * supplies; without one they return false and change nothing. Entering a place also starts a
 * background check that closes the tabs of deleted files.
 */
import type { FileViewer } from '../../screen-interfaces';
import { hostFiles } from '../../services/cloud/host-operations/host-files';
import { joinPath } from '../../services/links/project-path';
import type { PlatformService } from '../../services/platform/platform-service';
import { createSnapshotStore } from '../../services/snapshot-store';
import { isFileMissingError } from '../../transcript/files/preview-error';
import {
  createAttachmentTab,
  createMarkdownTab,
  createProjectFileTab,
  createTabForFileLink,
  createWireframeTab,
  type FileTab,
} from './file-tab';
import {
  closeFileTab,
  type FilePlace,
  getVisibleFileTabs,
  markFileTabsForReload,
  noFileTabs,
  openFileTab,
  removeFileTabs,
  selectFileTab,
  switchFileTabsToChat,
} from './file-tabs';

const COPIED_MS = 2000;

/** Keeps track of the files that are open in the side panel. */
export class FileTabsOwner implements FileViewer {
  private readonly state = createSnapshotStore(noFileTabs);

  constructor(
    private readonly platform: Pick<PlatformService, 'statFile'>,
    private readonly onOpened: () => void,
  ) {}

  /**
   * Both are arrow functions because useSyncExternalStore calls them without the owner as "this".
   */
  getState = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);

  enter(conversationId: string | null, place: FilePlace | null): void {
    this.state.publish((state) => switchFileTabsToChat(state, conversationId, place));
    // The check isn't awaited, so the tabs of the chat show at once and those of deleted files
    // disappear a little later.
    if (place) void this.closeMissingFiles(place);
  }

  openDocument = (path: string, hash?: string) =>
    this.openInProject((scope) => createMarkdownTab(scope, path, hash));

  openFile = (path: string, hash?: string) =>
    this.openInProject((scope) => createTabForFileLink(scope, path, hash));

  openPath: FileViewer['openPath'] = (path, facts) => {
    const { attachmentId, conversationId, mimeType, size, contentHash } = facts;
    // Without both IDs the path counts as a project file and needs a place. With both, it opens as
    // an attachment, even while the place is still null.
    if (!attachmentId || !conversationId) {
      return this.openInProject((scope) => createProjectFileTab(scope, path, facts));
    }
    // The name is the part after the last slash of either kind, so "C:\docs\plan.pdf" gives
    // "plan.pdf". If that part is empty because the path ends in a slash, the whole path is used.
    return this.openAttachmentTab(conversationId, {
      attachment_id: attachmentId,
      filename: path.split(/[\\/]/).at(-1) || path,
      mime_type: mimeType,
      size,
      content_hash: contentHash,
    });
  };

  openAttachment: FileViewer['openAttachment'] = (conversationId, attachment) =>
    this.openAttachmentTab(conversationId, attachment);

  openWireframe: FileViewer['openWireframe'] = (wireframe) =>
    Boolean(wireframe.path) && this.openInProject((scope) => createWireframeTab(scope, wireframe));

  refreshProjectFiles = () => this.state.publish(markFileTabsForReload);
  select = (id: string) => this.state.publish((state) => selectFileTab(state, id));
  close = (id: string) => this.state.publish((state) => closeFileTab(state, id));

  markCopied(id: string): void {
    this.state.publish((state) => ({ ...state, copiedTabId: id }));
    setTimeout(() => {
      // Another tab may have been copied during the delay. Its mark must stay, so the mark is
      // cleared only if it still belongs to this tab.
      this.state.publish((state) =>
        state.copiedTabId === id ? { ...state, copiedTabId: null } : state,
      );
    }, COPIED_MS);
  }

  private openInProject(tabIn: (scope: string) => FileTab): boolean {
    const { place } = this.getState();
    return place !== null && this.open(tabIn(place.scopeKey));
  }

  private openAttachmentTab(
    conversationId: string,
    attachment: Parameters<typeof createAttachmentTab>[1],
  ): boolean {
    // An attachment tab is visible only in its own chat, so a request for another chat is refused
    // instead of opening a hidden tab.
    if (conversationId !== this.getState().conversationId) return false;
    return this.open(createAttachmentTab(conversationId, attachment));
  }

  private open(tab: FileTab): boolean {
    this.state.publish((state) => openFileTab(state, tab));
    // Runs after the state is published, so the callback already finds the new tab selected.
    this.onOpened();
    return true;
  }

  /**
   * Closes the tabs of files that no longer exist. Keeps the tabs of files that exist but can't be read at the moment.
   */
  private async closeMissingFiles(place: FilePlace): Promise<void> {
    const { scopeKey, projectPath, remoteConversationId } = place;
    // Attachments of the chat are visible too, but they have a scope of their own and can't be
    // looked up in the project folder.
    const tabs = getVisibleFileTabs(this.getState()).filter(({ scope }) => scope === scopeKey);
    const checks = tabs.map(async ({ id, path }) => {
      try {
        if (remoteConversationId) await hostFiles.statProjectFile(remoteConversationId, path);
        else await this.platform.statFile(joinPath(projectPath ?? '', path));
        return null;
      } catch (error) {
        // Each check handles its own error, so one unreadable file doesn't stop the others from
        // being checked.
        return isFileMissingError(error) ? id : null;
      }
    });
    const missing = await Promise.all(checks);
    // Works on the state of this moment, not on the one from before the checks, so tabs that were
    // opened in the meantime are kept.
    this.state.publish((state) => removeFileTabs(state, ({ id }) => missing.includes(id)));
  }
}
