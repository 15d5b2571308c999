import type { IpcResult } from '../../../shared/ipc-result';
import { getAttachmentContent } from '../../services/cloud/attachments/attachment-content';
import { hostFiles } from '../../services/cloud/host-operations/host-files';
import { joinPath, pathBaseName } from '../../services/links/project-path';
import { verifyAttachmentIntegrity } from '../../services/placement/attachment-integrity';
import type { PlatformService } from '../../services/platform/platform-service';
import type { PreviewSource } from '../files/file-tab';
import type { FilePlace } from '../files/file-tabs';

type Bytes = Uint8Array<ArrayBuffer>;

/** A file that the side panel shows. It is on this computer or another one, or attached to a conversation. */
export interface OpenedFile {
  name: string;
  /**
   * The path of a file on this computer, so that its changes can be watched. Null for files that are stored elsewhere.
   */
  localPath: string | null;
  read(signal: AbortSignal): Promise<Bytes>;
  size(): Promise<number>;
  /** Saves a copy of the file. If its content was read before, `bytes` avoids reading it again. */
  save(bytes: Bytes | null): Promise<IpcResult>;
  openElsewhere(bytes: Bytes | null): Promise<IpcResult>;
}

function localFile(platform: PlatformService, path: string): OpenedFile {
  const name = pathBaseName(path);
  return {
    name,
    localPath: path,
    read: async () => new Uint8Array(await platform.readFileBytes(path)),
    size: async () => (await platform.statFile(path)).size,
    save: () => platform.saveFileAs(path, name),
    openElsewhere: () => platform.openFileDefault(path),
  };
}

/**
 * Returns an object for a file that isn't on this computer. The file's content has to be loaded before it can be saved
 * or opened.
 */
function createRemoteFile(
  platform: PlatformService,
  name: string,
  read: OpenedFile['read'],
  size: OpenedFile['size'],
): OpenedFile {
  const getContent = async (bytes: Bytes | null) =>
    bytes ?? (await read(new AbortController().signal));
  return {
    name,
    localPath: null,
    read,
    size,
    save: async (bytes) => platform.saveBytesAs(await getContent(bytes), name),
    openElsewhere: async (bytes) => platform.openBytesDefault(await getContent(bytes), name),
  };
}

export function getProjectFile(
  platform: PlatformService,
  { projectPath, remoteConversationId }: Pick<FilePlace, 'projectPath' | 'remoteConversationId'>,
  path: string,
): OpenedFile {
  if (!remoteConversationId) return localFile(platform, joinPath(projectPath ?? '', path));
  return createRemoteFile(
    platform,
    pathBaseName(path),
    () => hostFiles.readProjectFileBytes(remoteConversationId, path),
    async () => (await hostFiles.statProjectFile(remoteConversationId, path)).size,
  );
}

export function getAttachedFile(
  platform: PlatformService,
  name: string,
  attachment: Extract<PreviewSource, { type: 'attachment' }>,
): OpenedFile {
  const read = async (signal: AbortSignal) => {
    const { conversationId, attachmentId } = attachment;
    const bytes = await getAttachmentContent(conversationId, attachmentId, { signal });
    await verifyAttachmentIntegrity(bytes, attachment);
    return bytes;
  };
  return createRemoteFile(platform, name, read, async () => attachment.size ?? 0);
}
