/*
 * Describes the Google Drive tools to the agent runtime as JSON Schema. Small helpers build the
 * property schemas, and groups of properties that several tools share are spread into a table of
 * tools. The exported function turns each table row into a full definition, adding the account
 * property and the capability block that are the same for every tool.
 */
import type { DesktopToolDefinition } from '../backend/desktop-tools';

const text = (description: string) => ({ type: 'string', description });
const flag = (description: string) => ({ type: 'boolean', description });
/**
 * Produces the JSON Schema type integer, so a value such as 1.5 does not fit the schema.
 */
const number = (description: string) => ({ type: 'integer', description });
const texts = (description: string) => ({
  type: 'array',
  items: { type: 'string' },
  description,
});

/**
 * Merged into every tool when the definitions are built, so rows in the table leave it out. No row
 * lists it as required.
 */
const ACCOUNT = {
  google_account_id: text(
    'Optional connected Google account id. Defaults to the first connection.',
  ),
};
const FILE = { file_id: text('Google Drive file id.') };
const PAGE = {
  include_trashed: flag('Include trashed files. Defaults to false.'),
  page_size: number('Maximum files to return. Defaults to 50.'),
  page_token: text('Continuation token from a previous response.'),
};
/**
 * The spread supplies type and description, and enum then narrows the string to two values.
 */
const ENCODING = {
  content_encoding: {
    ...text('Content encoding. Defaults to UTF-8.'),
    enum: ['utf-8', 'base64'],
  },
};

/**
 * Leave out required when a call may have no arguments, as for listing and searching.
 */
interface DriveTool {
  name: string;
  description: string;
  properties: Record<string, unknown>;
  required?: string[];
}

/** The names of these tools and their properties must match the protocol's Protobuf messages. */
const TOOLS: DriveTool[] = [
  {
    name: 'google_drive_list',
    description: 'List files from the connected Google Drive account.',
    properties: { parent_id: text('Optional Drive folder id to list.'), ...PAGE },
  },
  {
    name: 'google_drive_search',
    description: 'Search files in the connected Google Drive account.',
    properties: {
      query: text('Optional raw Google Drive query expression.'),
      name_contains: text('Optional filename substring filter.'),
      mime_type: text('Optional exact MIME type filter.'),
      ...PAGE,
    },
  },
  {
    name: 'google_drive_read',
    description:
      'Read or download a Drive file. Google-native docs are exported before returning content.',
    properties: {
      ...FILE,
      export_mime_type: text('Export MIME type for Google-native docs.'),
      max_bytes: number('Maximum bytes to return. Defaults to 1000000.'),
    },
    required: ['file_id'],
  },
  {
    name: 'google_drive_create',
    description: 'Create a Google Drive file or upload file content.',
    properties: {
      name: text('New file name.'),
      mime_type: text('File MIME type.'),
      parent_ids: texts('Optional parent folder ids.'),
      content: text('Optional UTF-8 or base64 file content.'),
      ...ENCODING,
    },
    required: ['name'],
  },
  {
    name: 'google_drive_update',
    description: 'Update Google Drive file metadata and optionally replace file content.',
    properties: {
      ...FILE,
      name: text('Optional new file name.'),
      mime_type: text('Optional MIME type for uploaded content.'),
      content: text('Optional replacement UTF-8 or base64 content.'),
      ...ENCODING,
      add_parent_ids: texts('Folder ids to add as parents.'),
      remove_parent_ids: texts('Folder ids to remove as parents.'),
    },
    required: ['file_id'],
  },
  {
    name: 'google_drive_move',
    description: 'Move or rename a Google Drive file.',
    properties: {
      ...FILE,
      add_parent_id: text('Folder id to add as parent.'),
      remove_parent_id: text('Folder id to remove as parent.'),
      name: text('Optional new file name.'),
    },
    required: ['file_id'],
  },
  {
    name: 'google_drive_delete',
    description: 'Trash or permanently delete a Google Drive file.',
    properties: {
      ...FILE,
      permanent: flag('Permanently delete instead of moving to trash. Defaults to false.'),
    },
    required: ['file_id'],
  },
];

/**
 * Each definition carries this whole list, not just the operation of its own tool.
 */
const OPERATIONS = ['list', 'search', 'read', 'create', 'update', 'move', 'delete'];

/**
 * Builds new definition objects on each call and copies the operations, but the copy of the
 * properties is shallow: the schema of google_account_id, for example, is one object shared by all
 * definitions, so callers must not modify it. A row's own property would replace an account
 * property of the same name, because it is spread later. Without required, the spread of undefined
 * adds no key at all, so the schema has no empty entry.
 */
export const createGoogleDriveToolDefinitions = (): DesktopToolDefinition[] =>
  TOOLS.map(({ name, description, properties, required }) => ({
    name,
    description,
    owner: 'desktop',
    capability: {
      type: 'google_drive',
      version: 'v1',
      operations: [...OPERATIONS],
      isolation_mode: 'desktop_owned',
    },
    input_schema: {
      type: 'object',
      properties: { ...ACCOUNT, ...properties },
      ...(required && { required }),
    },
  }));
