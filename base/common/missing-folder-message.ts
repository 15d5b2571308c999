/** The message for a missing project folder. Only the user knows where the folder is now. */
export const FOLDER_GONE =
  'This project’s folder is missing. If you moved or renamed it, choose “Link existing folder” in the project’s menu.';
