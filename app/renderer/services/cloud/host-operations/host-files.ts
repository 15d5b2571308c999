/*
 * Fetches files from a chat's host in parts and joins them in memory. A stat comes first, and each
 * part is requested with the size and modification time it returned, so the host can refuse if the
 * file has changed in the meantime. Failures are thrown, unlike in the Git operations, which
 * return most of them.
 */
import { decodeText } from '../../decode-text';
import { FOLDER_ELSEWHERE } from '../../links/open-linked-folder';
import { decodeBase64Bytes } from '../bytes';
import { asNumber, asRecord, asText, type Fields } from './response-fields';
import { type HostOperationRequest, runHostOperation } from './run-host-operation';

/** The maximum number of bytes that a host returns per request. */
const CHUNK_BYTES = 512 * 1024;

/**
 * Identifies the version of the file that all parts must come from.
 */
interface FileStat {
  size: number;
  modifiedAt: number;
}

/** Like `runHostOperation`, but throws an error if the operation fails, instead of returning the error. */
async function requireResult(
  conversationId: string,
  request: HostOperationRequest,
): Promise<Fields> {
  const outcome = await runHostOperation(conversationId, request);
  if ('error' in outcome) {
    const { code, details, error } = outcome;
    // A folder gets its own message. The code is attached to the error, so that callers need not
    // parse the text.
    throw Object.assign(new Error(details === 'EISDIR' ? FOLDER_ELSEWHERE : error), { code });
  }
  return outcome.result;
}

async function statProjectFile(conversationId: string, filePath: string): Promise<FileStat> {
  const fallback = 'File stat returned an unsupported result.';
  const result = await requireResult(conversationId, {
    name: 'project.file.stat',
    payload: { filePath },
    fallback,
  });
  const size = asNumber(result.size);
  const modifiedAt = asNumber(result.modifiedAt);
  // Both values are required, because the read requests and the end of the loop depend on them.
  if (size === undefined || modifiedAt === undefined) throw new Error(fallback);
  return { size, modifiedAt };
}

/** Reads a part of a file, beginning at `offset`. */
async function readFileChunk(
  conversationId: string,
  filePath: string,
  { size, modifiedAt }: FileStat,
  offset: number,
) {
  const fallback = 'File read returned an unsupported result.';
  const result = await requireResult(conversationId, {
    name: 'project.file.read_chunk',
    payload: {
      filePath,
      offset,
      length: CHUNK_BYTES,
      expectedSize: size,
      expectedModifiedAt: modifiedAt,
    },
    actionPrefix: 'project-file-read',
    fallback,
  });
  const chunk = asRecord(result);
  const data = asText(chunk?.dataBase64);
  if (!chunk || data === undefined) throw new Error(fallback);
  // A missing `bytesRead` counts as 0, which the loop rejects unless the file is complete.
  return {
    bytes: decodeBase64Bytes(data),
    bytesRead: asNumber(chunk.bytesRead) ?? 0,
    isLast: Boolean(chunk.complete),
  };
}

/** Reads a whole file from the host of a chat, one part after the other. */
async function readProjectFileBytes(
  conversationId: string,
  filePath: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const file = await statProjectFile(conversationId, filePath);
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let offset = 0;
  let isComplete = false;
  // The check comes after the read, so even an empty file takes one request. With size 5 and parts
  // of 3 and 2 bytes, the offset goes from 0 to 3 to 5, and the loop ends.
  while (!isComplete) {
    const chunk = await readFileChunk(conversationId, filePath, file, offset);
    chunks.push(chunk.bytes);
    offset += chunk.bytesRead;
    isComplete = chunk.isLast || offset >= file.size;
    // Without this check, a part with no progress would be requested forever at the same offset.
    if (!isComplete && chunk.bytesRead <= 0) {
      throw new Error('File read returned an empty chunk before completion.');
    }
  }
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}

/** Reads the files of a chat's project on another computer. */
export const hostFiles = {
  statProjectFile,
  readProjectFileBytes,

  // Decodes only after joining, so a character split between two parts stays whole.
  readProjectText: async (conversationId: string, filePath: string): Promise<string> =>
    decodeText(await readProjectFileBytes(conversationId, filePath)),
};
