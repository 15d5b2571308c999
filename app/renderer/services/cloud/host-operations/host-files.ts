import { decodeText } from '../../decode-text';
import { FOLDER_ELSEWHERE } from '../../links/open-linked-folder';
import { decodeBase64Bytes } from '../bytes';
import { asFields, asNumber, asText, type Fields } from './response-fields';
import { type HostOperationRequest, runHostOperation } from './run-host-operation';

/** The maximum number of bytes that a host returns per request. */
const CHUNK_BYTES = 512 * 1024;

interface FileStat {
  size: number;
  modifiedAt: number;
}

/**
 * Runs a host operation on files and returns its result. Throws if the operation fails, unlike other host operations.
 */
async function requireResult(
  conversationId: string,
  request: HostOperationRequest,
): Promise<Fields> {
  const outcome = await runHostOperation(conversationId, request);
  if ('error' in outcome) {
    const { code, details, error } = outcome;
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
  if (size === undefined || modifiedAt === undefined) throw new Error(fallback);
  return { size, modifiedAt };
}

async function readProjectFileBytes(
  conversationId: string,
  filePath: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const fallback = 'File read returned an unsupported result.';
  const { size, modifiedAt } = await statProjectFile(conversationId, filePath);
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let offset = 0;
  do {
    // If the file has changed since the first part was read, the host refuses to return another part.
    const chunk = asFields(
      await requireResult(conversationId, {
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
      }),
    );
    const data = asText(chunk?.dataBase64);
    if (!chunk || data === undefined) throw new Error(fallback);
    chunks.push(decodeBase64Bytes(data));
    const bytesRead = asNumber(chunk.bytesRead) ?? 0;
    offset += bytesRead;
    if (chunk.complete) break;
    if (size > 0 && bytesRead <= 0) {
      throw new Error('File read returned an empty chunk before completion.');
    }
  } while (offset < size);
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}

/** Reads the files of a chat's project on another computer. */
export const hostFiles = {
  statProjectFile,
  readProjectFileBytes,

  readProjectText: async (conversationId: string, filePath: string): Promise<string> =>
    decodeText(await readProjectFileBytes(conversationId, filePath)),
};
