/*
 * Turns a Google Drive tool request into the prompt that asks the user for permission.
 * `parseGoogleDriveToolCall` extracts the arguments and folder IDs. The caller then supplies the
 * account, the file name and the names of those folders as `DriveCallDetails`, and
 * `buildDrivePermissionPrompt` combines both into the texts and the risk level.
 */
import type { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { isRecord } from '../../../base/common/is-record';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import type { PermissionPrompt, PermissionRisk } from '../../shared/permission-prompt';
import type { ApprovalContext } from './google-drive-service';

/**
 * The keys are tool names as they appear in `$case`. A tool without an entry is described as
 * `access Google Drive`.
 */
const OPERATION_LABELS: Record<string, string> = {
  googleDriveList: 'list files',
  googleDriveSearch: 'search files',
  googleDriveRead: 'read a file',
  googleDriveCreate: 'create a file',
  googleDriveUpdate: 'update a file',
  googleDriveMove: 'move a file',
  googleDriveDelete: 'delete a file',
};

/** What the user needs to know about a Google Drive tool call before allowing it. */
export interface DriveToolCall {
  toolName: string;
  input: Record<string, unknown>;
  /**
   * Empty if the call does not give it, like `fileId` and `name`, so later code tests for an empty
   * string instead of null.
   */
  googleAccountId: string;
  fileId: string;
  name: string;
  /**
   * True only for a delete call whose `permanent` is exactly `true`.
   */
  isPermanentDelete: boolean;
  addedFolders: string[];
  removedFolders: string[];
}

/**
 * `flat` lets a caller pass single values and arrays alike. Whatever is not text, such as
 * undefined or false, is dropped.
 */
const texts = (...values: unknown[]): string[] =>
  values.flat().filter((value): value is string => getTextOrNull(value) !== null);

/** Returns the IDs of the folders to which a call adds a file, and of the folders from which it removes the file. */
export function folderIdsForOperation(toolName: string, input: Record<string, unknown>) {
  // Each tool names its folder arguments differently. A move with `addParentId` `a` and
  // `removeParentId` `b` gives `['a']` and `['b']`, while an update passes whole lists. For other
  // tools the lookup gives undefined, which leads to an empty list.
  const added = { googleDriveCreate: 'parentIds', googleDriveMove: 'addParentId' }[toolName];
  const isUpdate = toolName === 'googleDriveUpdate';
  return {
    addedFolders: texts(isUpdate ? input.addParentIds : added && input[added]),
    removedFolders: texts(
      isUpdate ? input.removeParentIds : toolName === 'googleDriveMove' && input.removeParentId,
    ),
  };
}

/** Reads the details of a Google Drive call. Returns null for other tools and for calls without arguments. */
export function parseGoogleDriveToolCall({ params }: ToolRequest): DriveToolCall | null {
  if (!params?.$case.startsWith('googleDrive')) return null;
  const toolName = params.$case;
  // The arguments are stored under a property that has the same name as the case.
  const input: unknown = Reflect.get(params, toolName);
  if (!isRecord(input)) return null;
  return {
    toolName,
    input,
    googleAccountId: getTextOrNull(input.googleAccountId) ?? '',
    fileId: getTextOrNull(input.fileId) ?? '',
    name: getTextOrNull(input.name) ?? '',
    isPermanentDelete: toolName === 'googleDriveDelete' && input.permanent === true,
    ...folderIdsForOperation(toolName, input),
  };
}

const quoted = (name: string) => `“${name}”`;

function folderDisclosure(action: string, names: string[]): string {
  if (names.length === 0) return '';
  return `${action} folder${names.length > 1 ? 's' : ''}: ${names.map(quoted).join(', ')}.`;
}

export interface DriveCallDetails {
  requestId: string;
  conversationId?: string;
  context: ApprovalContext;
  /**
   * These are names to show, whereas `DriveToolCall` holds folder IDs.
   */
  addedFolderNames: string[];
  removedFolderNames: string[];
}

/** Builds the permission prompt for a Google Drive call. The user can only allow the call once, or deny it. */
export function buildDrivePermissionPrompt(
  { toolName, input, fileId, name, isPermanentDelete }: DriveToolCall,
  { requestId, conversationId, context, addedFolderNames, removedFolderNames }: DriveCallDetails,
): PermissionPrompt {
  const operation = OPERATION_LABELS[toolName] ?? 'access Google Drive';
  // `||` also skips empty strings, so the prompt falls back from the email address to the display
  // name and then to the ID.
  const account = context.googleAccountEmail || context.displayName || context.googleAccountId;
  const target = context.fileName || name || fileId || 'Google Drive';
  // In a create call `name` belongs to the new file, so only updates and moves can rename.
  const canRename = toolName === 'googleDriveUpdate' || toolName === 'googleDriveMove';
  // If the current file name is unknown, any given name counts as a rename, so the user is told
  // about it.
  const isRename = canRename && name !== '' && name !== context.fileName;
  // The user must see side effects that the operation's label does not mention. An update can
  // rename a file and also move it between folders.
  const disclosures = [
    isRename &&
      `Rename ${quoted(context.fileName || fileId || 'current file')} to ${quoted(name)}.`,
    folderDisclosure(toolName === 'googleDriveCreate' ? 'Create in' : 'Add to', addedFolderNames),
    folderDisclosure('Remove from', removedFolderNames),
  ];
  // Each sentence gets a leading space, so the result can directly follow other text. Without any
  // sentences it is empty and leaves no stray space.
  const disclosure = disclosures
    .filter(Boolean)
    .map((sentence) => ` ${sentence}`)
    .join('');
  const warning = isPermanentDelete
    ? ' This permanently deletes the file and cannot be undone.'
    : '';
  const deletion: PermissionRisk = isPermanentDelete ? 'critical' : 'high';
  // A permanent deletion is critical and any other deletion high. All other operations, even
  // reading, are medium.
  const risk = toolName === 'googleDriveDelete' ? deletion : 'medium';
  return {
    correlationId: requestId,
    requestId,
    ...(conversationId && { conversationId }),
    toolName,
    toolInput: input,
    description: `Allow Vostrel to ${operation} in ${account}?`,
    choices: [
      {
        choiceId: 'allow_once',
        label: isPermanentDelete ? `Permanently delete ${quoted(target)}` : `Allow ${operation}`,
        behavior: 'allow',
        grantScope: 'once',
        pattern: '',
        risk,
        isDefault: false,
      },
    ],
    command: `${operation}: ${target}${disclosure}`,
    projectPath: '',
    risk,
    reason: `Account: ${account}. Target: ${target}.${disclosure}${warning}`,
  };
}
