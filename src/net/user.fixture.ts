/** `own` stores entries under the user's id, so tests need a signed-in user. */
export const signIn = (id = 'anna') => localStorage.setItem('kestro_user', JSON.stringify({ id }));
