/**
 * The message for a missing project folder. It asks the user to locate the folder, because the application can't know
 * where it is now.
 */
export const FOLDER_GONE =
  'This project’s folder is missing. If you moved or renamed it, choose “Link existing folder” in the project’s menu.';
