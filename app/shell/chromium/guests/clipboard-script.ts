/**
 * A script that lets an embedded web page copy text to the user's clipboard. It replaces the browser's clipboard
 * functions with functions that trigger a "copy" event. The application copies the text of each such event to the
 * user's clipboard. Some pages first check whether they may write to the clipboard, so this script reports the
 * permission as granted.
 */
export const CLIPBOARD_SCRIPT = `(() => {
  if (!navigator.clipboard) return;
  const copy = (contents) => {
    const take = (event) => event.preventDefault();
    const fill = (event) => {
      event.preventDefault();
      for (const [type, text] of contents) event.clipboardData.setData(type, text);
    };
    addEventListener('beforecopy', take, true);
    addEventListener('copy', fill, true);
    const isCopied = document.execCommand('copy');
    removeEventListener('beforecopy', take, true);
    removeEventListener('copy', fill, true);
    if (!isCopied) throw new DOMException('Write permission denied.', 'NotAllowedError');
  };
  const { query } = Permissions.prototype;
  Permissions.prototype.query = async function (descriptor) {
    const status = await query.call(this, descriptor);
    const { name, allowWithoutSanitization } = descriptor;
    if (name === 'clipboard-write' && !allowWithoutSanitization) {
      Object.defineProperty(status, 'state', { value: 'granted' });
    }
    return status;
  };
  const { prototype } = Clipboard;
  prototype.writeText = async function writeText(text) {
    copy([['text/plain', String(text)]]);
  };
  const { write } = prototype;
  prototype.write = async function (items) {
    const texts = [...items].flatMap((item) =>
      item.types.filter((type) => /^text\\/(plain|html)$/.test(type)).map((type) => [type, item]),
    );
    if (texts.length === 0) return write.call(this, items);
    copy(await Promise.all(
      texts.map(async ([type, item]) => [type, await (await item.getType(type)).text()]),
    ));
  };
})();`;
