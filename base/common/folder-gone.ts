/** For the user, who alone knows where it is now. */
export const FOLDER_GONE =
  'The folder of this project is gone. If it was moved or renamed, choose “Link existing folder” in the project’s menu.';
