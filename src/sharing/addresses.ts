/** Whether both are the same address. Capital letters make no other one. */
export const isSameAddress = (one = '', other = '') => one.toLowerCase() === other.toLowerCase();
