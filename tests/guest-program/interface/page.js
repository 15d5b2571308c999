/** Everything that the guest elements tell, in order. */
globalThis.heard = [];
globalThis.keysHeard = 0;
// Counts the keys that reach this page itself, so a test can tell them from keys that went to a
// guest.
addEventListener('keydown', () => keysHeard++);

globalThis.addGuest = (partition, { src = 'about:blank', popups = true } = {}) => {
  const guest = document.createElement('guest-page');
  guest.setAttribute('src', src);
  guest.setAttribute('partition', partition);
  if (popups) guest.setAttribute('allowpopups', '');
  // The listeners must be in place before the element is appended, because that is what makes it
  // start loading and report events.
  for (const name of [
    'guest-attached',
    'guest-document-ready',
    'guest-process-gone',
    'guest-message',
  ]) {
    guest.addEventListener(name, ({ detail }) => heard.push({ name, detail }));
  }
  document.querySelector('main').append(guest);
  return guest;
};
