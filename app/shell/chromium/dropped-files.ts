import type { ProtocolSession } from '../../../base/node/browser-session';

/**
 * Tells a page the paths of files that the user has dropped on it. `droppedFilesObjectId` is the id of the page's
 * `DroppedFiles` object.
 */
export async function sendDroppedFilePaths(
  session: ProtocolSession,
  droppedFilesObjectId: string,
): Promise<void> {
  // Gets a reference to each of the page's file objects. Scripts can't read a file's path, but the browser returns it
  // for such a reference.
  const { result: files } = await session.send('Runtime.callFunctionOn', {
    objectId: droppedFilesObjectId,
    functionDeclaration: 'function () { return this.files; }',
  });
  const { result: entries } = await session.send('Runtime.getProperties', {
    objectId: files.objectId ?? '',
    ownProperties: true,
  });
  const droppedFiles = entries.filter(({ value }) => value?.className === 'File');
  const fileInfos = await Promise.all(
    droppedFiles.map(({ value }) =>
      session.send('DOM.getFileInfo', { objectId: value?.objectId ?? '' }),
    ),
  );
  const paths = fileInfos.map(({ path }) => path).filter(Boolean);
  await session.send('Runtime.callFunctionOn', {
    objectId: droppedFilesObjectId,
    functionDeclaration: 'function (paths) { this.settle(paths); }',
    arguments: [{ value: paths }],
  });
}
