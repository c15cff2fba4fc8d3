/** What a user writes is kept under their id: somebody has to be signed in. */
export const signIn = (id = 'anna') => localStorage.setItem('kestro_user', JSON.stringify({ id }));
