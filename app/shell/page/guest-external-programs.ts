const ALLOWED_SCHEMES = 'http: https: about: blob: data: file: mailto:';
const POLICY = `frame-src ${ALLOWED_SCHEMES}; object-src ${ALLOWED_SCHEMES}`;

/**
 * Stops embedded frames from opening links in other programs. Otherwise, the browser would ask for permission in an
 * invisible window, which would block all input. Uses a content security policy, because no event arrives early enough
 * to cancel the opening of a link.
 */
export function preventFramesFromOpeningExternalPrograms(onBlockedAttempt: () => void): void {
  document.addEventListener('securitypolicyviolation', ({ originalPolicy }) => {
    if (originalPolicy === POLICY) onBlockedAttempt();
  });
  if (document.documentElement) return;
  // The document is still empty, so this creates a temporary root and head for the `<meta>` element with the content
  // security policy.
  const create = (name: string) => document.createElementNS('http://www.w3.org/1999/xhtml', name);
  const [root, head, policy] = [create('html'), create('head'), create('meta')];
  policy.setAttribute('http-equiv', 'Content-Security-Policy');
  policy.setAttribute('content', POLICY);
  root.append(head);
  head.append(policy);
  document.append(root);
  // Removes the temporary elements. The content security policy that the `<meta>` element has set stays in force.
  root.remove();
}
