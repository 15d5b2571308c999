/**
 * This script is loaded into the Node.js processes of published apps. Express 5 refuses to send a file if any folder in
 * its absolute path is hidden. As published apps are stored in a hidden folder, their pages would all be missing. With
 * this script, only the name of the file itself must not be hidden, as in Express 4.
 */
import { ServerResponse } from 'node:http';
import { basename, dirname, isAbsolute } from 'node:path';

type SendFile = (path: unknown, options?: unknown, callback?: unknown) => void;

const createSendFile = (original: SendFile): SendFile =>
  function sendFile(this: ServerResponse, path, ...parameters) {
    const [options, callback] =
      typeof parameters[0] === 'function' ? [null, parameters[0]] : parameters;
    if (typeof path !== 'string' || !isAbsolute(path) || Object(options).root) {
      return original.call(this, path, ...parameters);
    }
    // Creates the new options from the given ones, because Express also reads inherited options.
    const optionsWithRoot = Object.assign(Object.create(Object(options)), { root: dirname(path) });
    return original.call(this, basename(path), optionsWithRoot, callback);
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
