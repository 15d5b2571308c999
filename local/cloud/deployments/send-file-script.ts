/**
 * This script is loaded into the Node.js processes of published apps. Express 5 refuses to send a file if any folder in
 * its absolute path is hidden. As published apps are stored in a hidden folder, all their files would be missing. With
 * this script, Express ignores the hidden folder that contains the apps, but not those inside an app.
 */
import { ServerResponse } from 'node:http';

type SendFile = (path: unknown, options?: unknown, callback?: unknown) => void;

/** The path up to the last hidden folder, with a separator at the end. The working folder is inside the app's folder. */
const [hiddenFolder] = /^.*[\\/]\.[^\\/]+[\\/]/.exec(process.cwd()) ?? [];
/** Matches paths that can lead out of a folder. Express refuses them, but only if it gets the whole path. */
const LEADS_UP = /(?:^|[\\/])\.\.(?:[\\/]|$)/;

const createSendFile = (root: string, original: SendFile): SendFile =>
  function sendFile(this: ServerResponse, path, ...parameters) {
    const [options, callback] =
      typeof parameters[0] === 'function' ? [null, parameters[0]] : parameters;
    const isInFolder = typeof path === 'string' && path.startsWith(root) && !LEADS_UP.test(path);
    if (!isInFolder || Object(options).root) return original.call(this, path, ...parameters);
    // Creates the new options from the given ones, because Express also reads inherited options.
    const optionsWithRoot = Object.assign(Object.create(Object(options)), { root });
    return original.call(this, path.slice(root.length), optionsWithRoot, callback);
  };

if (hiddenFolder) {
  // Express assigns `sendFile` to an object that inherits from this prototype. So the assignment calls this setter.
  Object.defineProperty(ServerResponse.prototype, 'sendFile', {
    configurable: true,
    set(original: SendFile) {
      // Other servers may also define a function with this name, but not all the functions of Express.
      const isExpress = 'sendStatus' in this && 'jsonp' in this;
      const value = isExpress ? createSendFile(hiddenFolder, original) : original;
      const property = { value, configurable: true, enumerable: true, writable: true };
      Object.defineProperty(this, 'sendFile', property);
    },
  });
}
