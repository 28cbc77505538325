/** Answers that hold for as long as nothing changes. */
export function createPasses() {
  let answers: Map<string, unknown> | null = null;
  return {
    isOpen: () => answers !== null,

    /** Within a pass a question is looked into once; outside of one, each time. */
    once<T>(question: string, look: () => T): T {
      if (!answers) return look();
      if (!answers.has(question)) answers.set(question, look());
      return answers.get(question) as T;
    },

    /** One inside another begins anew, since something may have changed by then. */
    inOnePass<T>(pass: () => T): T {
      const outer = answers;
      answers = new Map();
      try {
        return pass();
      } finally {
        answers = outer;
      }
    },
  };
}
