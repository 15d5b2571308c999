const SCHEMES = 'http: https: about: blob: data: file: mailto:';
const POLICY = `frame-src ${SCHEMES}; object-src ${SCHEMES}`;

/**
 * Asked whether it may open another program, the browser would wait where nobody sees it, and let no more
 * input through. What a frame asks for no event tells in time: a policy of the document forbids it.
 */
export function forbidProgramsInFrames(onRefused: () => void): void {
  document.addEventListener('securitypolicyviolation', ({ originalPolicy }) => {
    if (originalPolicy === POLICY) onRefused();
  });
  // An empty frame has a document already, and the policy of the page around it.
  if (document.documentElement) return;
  const create = (name: string) => document.createElementNS('http://www.w3.org/1999/xhtml', name);
  const [root, head, policy] = [create('html'), create('head'), create('meta')];
  policy.setAttribute('http-equiv', 'Content-Security-Policy');
  policy.setAttribute('content', POLICY);
  root.append(head);
  head.append(policy);
  // It holds from now on, though the page never sees it.
  document.append(root);
  root.remove();
}
