/**
 * The system opens an invitation with the program, as one of its arguments. Every user of the computer may read those for as
 * long as it runs, but for the title that takes their place. The program itself keeps them.
 *
 * `npm start` imports this before anything is built: so it is plain JavaScript.
 */
process.title = 'Quendle';
