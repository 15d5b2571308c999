// What the document finds in its global scope before any of its own scripts has run.
window.found = Object.getOwnPropertyNames(window).filter((name) => /bridge|shell/i.test(name));
window.numbers = [];
window.DesktopBridge.listen('test:numbered', ({ number, content }) => {
  window.numbers.push([number, content.length]);
});
