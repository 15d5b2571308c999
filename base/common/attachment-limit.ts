const MEGABYTES = 10;

/** The maximum size of a file that is attached to a prompt. */
export const MAX_ATTACHMENT_BYTES = MEGABYTES * 1024 * 1024;
export const ATTACHMENT_TOO_LARGE = `File exceeds ${MEGABYTES} MB limit`;
