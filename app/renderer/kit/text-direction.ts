import './text-direction.css';

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/**
 * Returns the class for a text that contains a right-to-left script. With this class, each paragraph has its own
 * direction.
 */
export const getTextDirectionClass = (text: string) =>
  RIGHT_TO_LEFT.test(text) ? 'runs-both-ways' : '';
