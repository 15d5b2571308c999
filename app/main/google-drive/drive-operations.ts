/*
 * Translates the file operations that agents can call into requests to the Google Drive API. Each
 * entry of `DRIVE_OPERATIONS` pairs a `run` function with one that builds a blank result of the
 * same shape, used when `run` fails. Listing and searching share `listFiles`, while creating and
 * updating share `buildFileRequest`. The requests go through the `DriveRequests` object that is
 * passed in, so this code holds no token and keeps no state between calls.
 */
import type {
  GoogleDriveCreateParams,
  GoogleDriveDeleteParams,
  GoogleDriveFile,
  GoogleDriveListParams,
  GoogleDriveMoveParams,
  GoogleDriveReadParams,
  GoogleDriveSearchParams,
  GoogleDriveUpdateParams,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/google_drive';
import {
  chooseExportTypeForGoogleDocument,
  encodeFileContent,
  FILE_FIELDS,
  quoteForDriveQuery,
  toGoogleDriveFile,
  uploadMultipart,
} from './drive-files';
import type { DriveRequest, DriveRequests } from './drive-requests';

/**
 * Google returns just the requested fields, so without `nextPageToken` here there would be no way
 * to reach the next page.
 */
const LIST_FIELDS = `nextPageToken,files(${FILE_FIELDS})`;
const DEFAULT_PAGE_SIZE = 50;
/**
 * The limit in bytes for a read whose `maxBytes` is 0.
 */
const DEFAULT_MAX_READ_BYTES = 1_000_000;

/**
 * A Google Drive operation for agents. If `run` fails, the agent gets the error, together with the fields from
 * `createEmptyFields`.
 */
interface Operation<Params, Fields> {
  run(drive: DriveRequests, params: Params): Promise<Fields>;
  createEmptyFields(params: Params): Fields;
}

/**
 * Exists for type inference: it ties both functions of an entry to the same `Params` and `Fields`,
 * so a blank result that lacks a field doesn't compile.
 */
const operation = <Params, Fields>(
  run: Operation<Params, Fields>['run'],
  createEmptyFields: Operation<Params, Fields>['createEmptyFields'],
): Operation<Params, Fields> => ({ run, createEmptyFields });

/**
 * Encoding keeps an ID with a slash in one path segment: 'a/b' becomes '/files/a%2Fb'.
 */
const filePath = (id: string) => `/files/${encodeURIComponent(id)}`;
const noFile = () => ({ file: toGoogleDriveFile() });
const noFiles = () => ({ files: [] as GoogleDriveFile[], nextPageToken: '' });

interface Page {
  pageSize: number;
  pageToken: string;
}

/**
 * Empty terms are dropped and the rest must all match. For example, 'trashed = false' and a parent
 * 'abc' give `trashed = false and 'abc' in parents`. If no term is left, `q` is empty and
 * `driveFetch` omits it, as it does with an empty page token.
 */
async function listFiles(drive: DriveRequests, { pageSize, pageToken }: Page, terms: string[]) {
  const response = await drive.driveJson('/files', {
    query: {
      fields: LIST_FIELDS,
      pageSize: String(pageSize || DEFAULT_PAGE_SIZE),
      pageToken,
      q: terms.filter(Boolean).join(' and '),
    },
  });
  const files = Array.isArray(response.files) ? response.files.map(toGoogleDriveFile) : [];
  // An empty token tells the agent that this was the last page.
  return { files, nextPageToken: String(response.nextPageToken ?? '') };
}

/**
 * Empty text means no restriction, and `listFiles` drops it.
 */
const trashFilter = (includeTrashed: boolean) => (includeTrashed ? '' : 'trashed = false');

/** Removes empty values, so that a request changes only the given fields. */
const withoutEmptyValues = <Value extends object>(values: Value): Partial<Value> =>
  Object.fromEntries(
    Object.entries(values).filter(([, value]) => value && value.length !== 0),
  ) as Partial<Value>;

/**
 * File content needs the multipart upload, which goes to the upload API. Empty content sends the
 * metadata alone, so an update then leaves the stored content as it is.
 */
const buildFileRequest = (
  metadata: Record<string, unknown>,
  file: Parameters<typeof uploadMultipart>[1],
  query: DriveRequest['query'],
): DriveRequest =>
  file.content
    ? { query: { ...query, uploadType: 'multipart' }, ...uploadMultipart(metadata, file) }
    : { query, json: metadata };

export const DRIVE_OPERATIONS = {
  list: operation(
    (drive, params: GoogleDriveListParams) =>
      listFiles(drive, params, [
        trashFilter(params.includeTrashed),
        params.parentId && `${quoteForDriveQuery(params.parentId)} in parents`,
      ]),
    noFiles,
  ),

  search: operation(
    (drive, params: GoogleDriveSearchParams) =>
      listFiles(drive, params, [
        params.query,
        params.nameContains && `name contains ${quoteForDriveQuery(params.nameContains)}`,
        params.mimeType && `mimeType = ${quoteForDriveQuery(params.mimeType)}`,
        trashFilter(params.includeTrashed),
      ]),
    noFiles,
  ),

  read: operation(
    async (
      drive,
      { fileId, exportMimeType: preferredMimeType, maxBytes }: GoogleDriveReadParams,
    ) => {
      // The metadata has to be fetched first, because the file's MIME type decides how its content
      // can be downloaded.
      const path = filePath(fileId);
      const file = toGoogleDriveFile(
        await drive.driveJson(path, { query: { fields: FILE_FIELDS } }),
      );
      const exportMimeType = chooseExportTypeForGoogleDocument(file.mimeType, preferredMimeType);
      const exported = exportMimeType !== '';
      // A Google spreadsheet without a preferred type is requested from `/export` as 'text/csv'. A
      // PDF is requested from the file's own path with `alt=media`.
      const limited = await drive.driveBytes(
        exported ? `${path}/export` : path,
        { query: exported ? { mimeType: exportMimeType } : { alt: 'media' } },
        maxBytes || DEFAULT_MAX_READ_BYTES,
      );
      // The encoding follows the type of the bytes received. A drawing exported as 'image/png' is
      // therefore returned as base64, and a spreadsheet exported as CSV is returned as text.
      return {
        file,
        ...encodeFileContent(limited, exportMimeType || file.mimeType),
        exportMimeType,
        exported,
        truncated: limited.truncated,
      };
    },
    () => ({
      ...noFile(),
      content: '',
      contentEncoding: '',
      exportMimeType: '',
      exported: false,
      truncated: false,
    }),
  ),

  create: operation(async (drive, params: GoogleDriveCreateParams) => {
    const { name, mimeType, parentIds: parents } = params;
    // The name is sent even if it is empty, but an empty type or parent list is left out.
    const metadata = { name, ...withoutEmptyValues({ mimeType, parents }) };
    const request = buildFileRequest(metadata, params, { fields: FILE_FIELDS });
    return {
      file: toGoogleDriveFile(await drive.driveJson('/files', { method: 'POST', ...request })),
    };
  }, noFile),

  update: operation(async (drive, params: GoogleDriveUpdateParams) => {
    const { fileId, name, mimeType, addParentIds, removeParentIds } = params;
    // Parents are changed through the query, not the metadata. Two IDs become 'a,b', and an empty
    // list becomes empty text, which `driveFetch` omits.
    const request = buildFileRequest(withoutEmptyValues({ name, mimeType }), params, {
      fields: FILE_FIELDS,
      addParents: addParentIds.join(','),
      removeParents: removeParentIds.join(','),
    });
    const response = await drive.driveJson(filePath(fileId), { method: 'PATCH', ...request });
    return { file: toGoogleDriveFile(response) };
  }, noFile),

  move: operation(async (drive, params: GoogleDriveMoveParams) => {
    const { fileId, name, addParentId: addParents, removeParentId: removeParents } = params;
    // Moving is a metadata update that swaps parents. A name that isn't empty renames the file in
    // the same request.
    const response = await drive.driveJson(filePath(fileId), {
      method: 'PATCH',
      query: { fields: FILE_FIELDS, addParents, removeParents },
      json: withoutEmptyValues({ name }),
    });
    return { file: toGoogleDriveFile(response) };
  }, noFile),

  delete: operation(
    async (drive, { fileId, permanent }: GoogleDriveDeleteParams) => {
      const path = filePath(fileId);
      // A permanent deletion returns no JSON to parse, so it needs `driveEmpty`. Moving to the
      // trash is an ordinary metadata update.
      if (permanent) await drive.driveEmpty(path, { method: 'DELETE' });
      else {
        const query = { fields: FILE_FIELDS };
        await drive.driveJson(path, { method: 'PATCH', query, json: { trashed: true } });
      }
      // Reached only if the request succeeded. The blank result below reports `trashed: false`
      // instead, because a failed request can't claim that the file is in the trash.
      return { fileId, permanent, trashed: !permanent };
    },
    ({ fileId, permanent }) => ({ fileId, permanent, trashed: false }),
  ),
};
