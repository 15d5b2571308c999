/**
 * A script that runs together with the page's own scripts, and replaces the functions that write to the clipboard. The
 * new functions trigger a "copy" event, through which the copied text reaches the user's clipboard. The browser allows
 * this only after a click or key press, and reading the clipboard stays forbidden. Some pages check their permission to
 * write first, so the script reports it as granted.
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
