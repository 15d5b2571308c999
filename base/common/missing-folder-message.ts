/** The message for a missing project folder. Only the user knows where the folder is now. */
export const FOLDER_GONE =
  'The folder of this project is gone. If it was moved or renamed, choose “Link existing folder” in the project’s menu.';
