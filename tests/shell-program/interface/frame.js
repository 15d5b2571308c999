// Tells the parent page which bridge-like names this frame can see.
parent.foundInFrame = Object.getOwnPropertyNames(window).filter((name) =>
  /bridge|shell/i.test(name),
);
