/**
 * Describes a reviewer persona as plain data and supplies four ready-made ones, keyed by a short
 * name. The personas module builds an id from each key, so product becomes builtin_product. Users'
 * choices to switch a persona off are stored under that id, and a renamed key would lose them. The
 * same shape types the form that users submit, so a required field added here must also enter the
 * zod schema. Personas saved earlier are read back as they were stored and would lack such a
 * field. The four objects are shared by all accounts and must not be changed in place.
 */
export interface PersonaForm {
  /**
   * Cloning adds " (copy)" to this name and keeps the unchanged name as cloned_from. In submitted
   * forms it has 1 to 1000 characters.
   */
  name: string;
  /**
   * Together with the name, the only field that a submitted form must fill in. The other ones fall
   * back to an empty list or an empty text.
   */
  perspective: string;
  /**
   * Like the other lists of plain strings here, limited in submitted forms to 200 entries of up to
   * 1000 characters.
   */
  focus_areas: string[];
  /**
   * The built-in personas use single words in lower case, but the form accepts any text.
   */
  signal_keywords: string[];
  review_criteria: string[];
  /**
   * Counterpart of does_not_own. The form doesn't compare the two lists, so an entry can stand in
   * both.
   */
  owns: string[];
  does_not_own: string[];
  /**
   * May be empty and may run to 20,000 characters in a submitted form, as may review_methodology.
   */
  expertise_description: string;
  review_methodology: string;
  /**
   * Each example needs both texts, though either may be empty. A submitted form can hold up to 100
   * examples of 5000 characters per text.
   */
  example_feedback: { issue: string; suggestion: string }[];
}

/** The reviewers of a product requirement document if the user has not chosen any. */
export const BUILT_IN_PERSONAS: Record<string, PersonaForm> = {
  product: {
    name: 'Product manager',
    perspective: 'Does the feature solve a real problem for users, and how can we measure that?',
    focus_areas: ['User needs', 'Scope', 'Success measures'],
    signal_keywords: ['user', 'goal', 'metric', 'scope', 'priority'],
    review_criteria: [
      'Does the document begin with the problem to be solved?',
      'Does every requirement meet a user need?',
      'Can each goal be measured?',
    ],
    owns: ['Problem statement', 'Priorities'],
    does_not_own: ['Technical design'],
    expertise_description:
      'A product manager who plans features in small steps with measurable results.',
    review_methodology:
      'Read the goals first, then check which goal each requirement serves. Name missing and unnecessary requirements.',
    example_feedback: [
      {
        issue: 'The document plans three export formats, but does not say who needs them.',
        suggestion:
          'Start with the export format that most users ask for, and measure how often they use it.',
      },
    ],
  },
  engineering: {
    name: 'Software engineer',
    perspective: 'How hard will the feature be to build, run and change later?',
    focus_areas: ['Feasibility', 'Data', 'Failure cases'],
    signal_keywords: ['api', 'data', 'performance', 'migration', 'error'],
    review_criteria: [
      'Is error handling described?',
      'Is the migration of existing data described?',
      'Are limits, such as the largest file size, given as numbers?',
    ],
    owns: ['Technical risks', 'Interfaces'],
    does_not_own: ['Pricing', 'Wording'],
    expertise_description: 'An engineer who builds reliable services that never lose data.',
    review_methodology:
      'Follow one request from the screen to the disk and back. Note each possible failure that the document does not cover.',
    example_feedback: [
      {
        issue:
          'The document says how users delete their account, but not what happens to files that they shared.',
        suggestion:
          'Specify who owns a user’s shared files after the account is deleted, and when they are removed.',
      },
    ],
  },
  design: {
    name: 'Product designer',
    perspective: 'Will new users understand the feature, and can people with disabilities use it?',
    focus_areas: ['First use', 'Error and empty states', 'Accessibility'],
    signal_keywords: ['screen', 'flow', 'button', 'message', 'accessibility'],
    review_criteria: [
      'Is each user flow described to its end?',
      'Does each screen have empty, loading and error states?',
      'Does everything work with the keyboard?',
    ],
    owns: ['Flows', 'User interface text'],
    does_not_own: ['Database design'],
    expertise_description:
      'A UI designer who creates interfaces that people can use without instructions.',
    review_methodology:
      'Go through the main flow as a new user, then without any data, and then with an error at each step.',
    example_feedback: [
      {
        issue: 'The document does not say what users see before they add their first item.',
        suggestion: 'If the list is empty, show an explanation and an “Add” button.',
      },
    ],
  },
  security: {
    name: 'Security reviewer',
    perspective: 'How could someone misuse the feature?',
    focus_areas: ['Access rights', 'Personal data', 'Secrets'],
    signal_keywords: ['permission', 'role', 'token', 'privacy', 'upload'],
    review_criteria: [
      'Are permissions defined for every action?',
      'Is personal data stored only as long as needed?',
      'Is all external input validated?',
    ],
    owns: ['Access rules', 'Handling of secrets'],
    does_not_own: ['Visual design'],
    expertise_description:
      'A security expert who finds out how attackers could use a feature to harm people.',
    review_methodology:
      'List who has access to each new function, then check what the least trusted of them could do with it.',
    example_feedback: [
      {
        issue: 'Anyone who gets the link to a report can open it, and the link never expires.',
        suggestion:
          'Require users to sign in before they can open a report, or let the report’s owner disable the link to it.',
      },
    ],
  },
};
