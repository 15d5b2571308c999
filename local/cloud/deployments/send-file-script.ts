/**
 * This script is loaded into the Node.js processes of published apps. Express 5 refuses to send a file if any folder in
 * its absolute path is hidden. As published apps are stored in a hidden folder, all their files would be missing. With
 * this script, Express ignores the hidden folders above the app's own folder and the folder for its data.
 */
import { realpathSync } from 'node:fs';
import { ServerResponse } from 'node:http';
import { join } from 'node:path';

type SendFile = (path: unknown, options?: unknown, callback?: unknown) => void;

const { DATA_DIR, VOSTREL_APP_FOLDER } = process.env;
/** The folders with the app's files, each with a separator at the end. Apps know the real path of their own folder. */
const folders = [VOSTREL_APP_FOLDER && realpathSync(VOSTREL_APP_FOLDER), DATA_DIR].flatMap(
  (folder) => (folder ? join(folder, '/') : []),
);
/** Matches paths that can lead out of a folder. Express refuses them, but only if it gets the whole path. */
const LEADS_UP = /(?:^|[\\/])\.\.(?:[\\/]|$)/;

const createSendFile = (original: SendFile): SendFile =>
  function sendFile(this: ServerResponse, path, ...parameters) {
    const [options, callback] =
      typeof parameters[0] === 'function' ? [null, parameters[0]] : parameters;
    const pathText = String(path);
    const root = folders.find((folder) => pathText.startsWith(folder) && pathText !== folder);
    if (!root || LEADS_UP.test(pathText) || Object(options).root) {
      return original.call(this, path, ...parameters);
    }
    // Creates the new options from the given ones, because Express also reads inherited options.
    const optionsWithRoot = Object.assign(Object.create(Object(options)), { root });
    return original.call(this, pathText.slice(root.length), optionsWithRoot, callback);
  };

// Express assigns `sendFile` to an object that inherits from this prototype. So the assignment calls this setter.
Object.defineProperty(ServerResponse.prototype, 'sendFile', {
  configurable: true,
  set(original: SendFile) {
    // Other servers may also define a function with this name, but not all the functions of Express.
    const isExpress = 'sendStatus' in this && 'jsonp' in this;
    const value = isExpress ? createSendFile(original) : original;
    const property = { value, configurable: true, enumerable: true, writable: true };
    Object.defineProperty(this, 'sendFile', property);
  },
});
