// Stands in for Vitest and esbuild in a child process, where nobody asks a spy what it has seen and nothing is built.
export const vi = { fn: (behaviour = () => {}) => behaviour };

export const build = () => Promise.reject(new Error('A crash test builds nothing.'));
