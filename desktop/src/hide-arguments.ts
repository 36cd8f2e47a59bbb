/**
 * The system opens an invitation with the program, as one of its arguments. Every user of the computer may read those for as
 * long as it runs, but for the title that takes their place. The program itself keeps them.
 */
process.title = 'Quendle';
