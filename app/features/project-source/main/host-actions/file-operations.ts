/*
 * Serves file metadata and file contents from a conversation's checkout, one bounded piece per
 * call. Both operations go through the same helper, which opens the file inside the checkout root
 * and applies the guest's hiding rule before anything is read. No state is kept between calls: a
 * reader passes back the size and modification time it got earlier, and a mismatch ends the read
 * as stale.
 */
import { realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { type FileHidingRule, isFileHiddenByRule } from '../../../../../base/node/hidden-file';
import {
  type AllowedProjectFile,
  getErrorCode,
  withAllowedProjectFile,
} from '../files/allowed-file';
import {
  createHiddenFileAccessError,
  getFilePath,
  type HostOperation,
  type HostOperationCall,
  HostOperationError,
  type HostPayload,
  invalidArgument,
  staleState,
} from './host-operation';

/**
 * Serves as both the default and the upper limit for one read. A full chunk of 524288 bytes
 * becomes 699052 base64 characters.
 */
const REMOTE_FILE_CHUNK_BYTES = 512 * 1024;

/**
 * Returns null for a missing or null value, so that the caller can pick a default or skip a check.
 * Numeric strings pass, so "12" gives 12, while -1, 1.5 and "abc" throw.
 */
function integerOf(payload: HostPayload, key: string): number | null {
  const value = payload[key] ?? null;
  if (value === null) return null;
  const number = Number(value);
  if (!Number.isSafeInteger(number) || number < 0) {
    throw invalidArgument(`${key} must be a non-negative integer.`);
  }
  return number;
}

/**
 * Returns whether a collaborator must not see a file. Also checks its real path, because a link can give a secret file
 * a harmless name.
 */
async function isHidden(
  hides: FileHidingRule,
  path: string,
  root: string,
  file: AllowedProjectFile,
): Promise<boolean> {
  if (hides(path)) return true;
  // The root is resolved as well, because a root reached through a link would otherwise give a
  // relative path that starts with "..".
  const folder = await realpath(root);
  return isFileHiddenByRule(hides, folder, relative(folder, file.path));
}

/** Opens a file in the conversation's own checkout. Refuses files in all other folders, even in trusted ones. */
async function withFile<Result>(
  { root, guest }: HostOperationCall,
  path: string,
  operation: (file: AllowedProjectFile) => Promise<Result>,
): Promise<Result> {
  try {
    return await withAllowedProjectFile(join(root, path), [root], {}, async (file) => {
      const isHiddenFile = guest && (await isHidden(guest.hides, path, root, file));
      if (isHiddenFile) throw createHiddenFileAccessError();
      return operation(file);
    });
  } catch (error) {
    if (getErrorCode(error) !== 'EISDIR') throw error;
    // The window uses the code "EISDIR" to recognize that the path is a folder.
    throw new HostOperationError(HostActionErrorCode.INTERNAL, getErrorMessage(error), 'EISDIR');
  }
}

/**
 * Drops the fraction of the modification time, since integerOf would reject it when it comes back
 * as expectedModifiedAt.
 */
const describeFile = ({ stat }: AllowedProjectFile) => ({
  size: stat.size,
  modifiedAt: Math.trunc(stat.mtimeMs),
});

const readChunk: HostOperation = async (call) => {
  const { payload } = call;
  const filePath = getFilePath(payload);
  const offset = integerOf(payload, 'offset') ?? 0;
  const length = integerOf(payload, 'length') ?? REMOTE_FILE_CHUNK_BYTES;
  // An empty read before the end of the file would never advance the offset or report completion.
  if (length === 0) throw invalidArgument('length must be greater than zero.');
  if (length > REMOTE_FILE_CHUNK_BYTES) {
    throw invalidArgument('length exceeds the remote file chunk limit.');
  }
  const expectedSize = integerOf(payload, 'expectedSize');
  const expectedModifiedAt = integerOf(payload, 'expectedModifiedAt');
  return withFile(call, filePath, async (file) => {
    const { size, modifiedAt } = describeFile(file);
    const hasOtherSize = expectedSize !== null && expectedSize !== size;
    const wasModified = expectedModifiedAt !== null && expectedModifiedAt !== modifiedAt;
    if (hasOtherSize || wasModified) throw staleState('File changed while it was being read.');
    if (offset > size) throw invalidArgument('offset exceeds file size.');
    // With size 1000 and offset 900, the buffer holds 100 bytes. An offset equal to the size gives
    // an empty, complete chunk.
    const chunk = Buffer.alloc(Math.min(length, size - offset));
    const { bytesRead } = await file.handle.read(chunk, 0, chunk.length, offset);
    return {
      filePath,
      offset,
      bytesRead,
      size,
      modifiedAt,
      dataBase64: chunk.toString('base64', 0, bytesRead),
      complete: offset + bytesRead >= size,
    };
  });
};

/** The operations that read files of a conversation's checkout in pieces. */
export const fileOperations: Record<string, HostOperation> = {
  'project.file.stat': async (call) =>
    withFile(call, getFilePath(call.payload), async (file) => describeFile(file)),
  'project.file.read_chunk': readChunk,
};
