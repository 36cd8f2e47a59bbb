/**
 * Holds the tables from which the familiar emoji are built: lines of emoji, titles that differ
 * from the picture's name, and brand names. The reader splits each block at line breaks, trims
 * each line and cuts it at single spaces, so a doubled space would add an empty search word. The
 * line "🙄 eye-roll bored annoyed whatever" gets the title "Eye roll" and the keywords "eye roll
 * bored annoyed whatever". A category may have several blocks, because the order of blocks is the
 * picker's order. Lines under Hands also get five skin tones, each needing a picture, and the keys
 * of the titles must match picture names exactly.
 */
export type EmojiCategory = 'Hands' | 'Faces' | 'Symbols' | 'Nature' | 'Food' | 'Objects' | 'tavrick';

/** In the order in which the picker shows them. Each line has the emoji, the name of its picture, and further search words. */
export const FAMILIAR_LINES: readonly (readonly [EmojiCategory, string])[] = [
  [
    'Hands',
    `👍 thumbs-up yes good like approve agree ok
     👎 thumbs-down no bad dislike disapprove
     👋 wave hello hi bye goodbye hand
     👏 clap applause bravo well done hands
     🙏 thanks thank you please folded hands pray
     ✌️ peace victory hand fingers`,
  ],
  [
    'Faces',
    `😄 happy smile laugh glad joy
     😂 tears-of-joy laugh laughing lol funny crying
     😍 heart-eyes love adore beautiful
     😎 cool sunglasses smug
     😉 wink joke flirt
     😘 kiss love blow
     😢 sad tear cry upset
     😭 crying cry sob tears loudly
     😠 angry cross mad annoyed
     😮 surprised wow oh open mouth
     🤔 thinking think hmm wonder
     😑 unimpressed meh blank expressionless
     😁 grin smile teeth beaming
     🤣 rolling-laughter laughing rofl floor funny
     🥰 love hearts adore affection smile
     😱 shocked scream fear horror omg
     😴 sleepy sleep tired zzz night
     😅 phew sweat relief nervous laugh`,
  ],
  [
    'Symbols',
    `❤️ heart love red
     💔 broken-heart sad love lost
     🔥 fire hot flame lit
     🎉 celebrate party popper congratulations hooray
     ✅ yes check done tick correct
     ❌ no cross wrong cancel`,
  ],
  [
    'Faces',
    `😀 grinning smile happy
     🙂 slight-smile fine okay
     🙃 upside-down silly irony sarcasm
     😊 blush smile shy pleased
     😇 innocent angel halo
     🥳 party-face birthday celebrate hat
     🤩 star-eyes amazed excited wow
     😋 delicious yum tasty food tongue
     😛 tongue cheeky playful
     😜 wink-tongue joke crazy
     🤪 zany crazy goofy silly
     🤑 money-face rich dollar cash
     🤐 zip-mouth secret quiet silent
     🤨 raised-eyebrow doubt suspicious sceptical
     😐 neutral meh straight face
     🙄 eye-roll bored annoyed whatever
     😏 smirk smug sly
     😬 grimace awkward teeth oops
     😔 pensive sad sorry thoughtful
     🥺 pleading please puppy eyes beg
     😤 huff proud steam nose triumph
     😡 furious angry rage red
     🤯 mind-blown exploding head shocked wow
     🥵 hot-face heat sweat summer
     🥶 cold-face freezing ice winter
     🤢 nauseated sick ill green disgust
     🤮 vomit sick ill throw up
     🤒 fever ill sick thermometer
     🤕 bandage hurt injured head
     😷 mask ill sick doctor`,
  ],
  [
    'Nature',
    `🐶 dog puppy pet animal
     🐱 cat kitten pet animal
     🐭 mouse animal
     🐹 hamster pet animal
     🐰 rabbit bunny pet animal easter
     🦊 fox animal
     🐻 bear animal
     🐼 panda bear animal
     🐨 koala bear animal
     🐯 tiger cat animal
     🦁 lion cat animal
     🐮 cow animal farm
     🐷 pig animal farm
     🐸 frog animal
     🐵 monkey ape animal
     🐔 chicken hen bird animal farm
     🐧 penguin bird animal
     🦆 duck bird animal
     🦉 owl bird animal night wise
     🦋 butterfly insect animal
     🐝 bee honey insect animal
     🐢 turtle tortoise slow animal
     🐙 octopus sea animal
     🐳 whale sea animal
     🌻 sunflower flower plant summer
     🌹 rose flower plant love
     🌈 rainbow weather colours pride
     ☀️ sun weather sunny summer
     🌙 moon night crescent
     ⭐ star night favourite`,
  ],
  [
    'Food',
    `🍎 apple fruit red
     🍌 banana fruit
     🍓 strawberry fruit berry
     🍉 watermelon fruit melon summer
     🍋 lemon fruit sour
     🥑 avocado fruit guacamole
     🍕 pizza food slice vegetarian veggie mushroom tomato pepper olive onion
     🍔 burger hamburger food lunch
     🍟 fries chips potato food
     🌮 taco food mexican
     🍿 popcorn film cinema snack
     🍰 cake slice birthday sweet
     🍩 doughnut donut sweet
     🍪 cookie biscuit sweet
     🍦 ice-cream cone summer sweet
     ☕ coffee tea cup hot drink morning
     🍺 beer drink mug pub
     🥂 cheers glasses champagne drink toast`,
  ],
  [
    'Objects',
    `🎁 gift present birthday box
     💡 idea bright thought lamp
     🔑 key unlock password
     🔒 lock locked private secure closed
     🚀 rocket launch fast space ship
     💻 laptop computer work
     📱 phone mobile call
     📷 camera photo picture
     🎮 gamepad game controller play
     ⚽ football soccer ball sport
     🏆 trophy winner prize cup
     💩 poop pile funny`,
  ],
  ['Nature', '🫏 donkey animal farm stubborn'],
  ['Objects', '🪨 stone rock'],
  ['Nature', '🕷️ spider insect web animal'],
  ['Symbols', '₿ bitcoin money coin currency crypto'],
];

/** All other titles are the picture's name in plain words. */
export const TITLES: ReadonlyMap<string, string> = new Map([
  ['rolling-laughter', 'Rolling with laughter'],
  ['tongue', 'Tongue out'],
  ['wink-tongue', 'Winking tongue'],
  ['zip-mouth', 'Zipped mouth'],
  ['vomit', 'Vomiting'],
  ['bandage', 'Bandaged head'],
  ['mask', 'Medical mask'],
  ['idea', 'Light bulb'],
]);

/** The maker, its products, and the parts of one of them. Each is written `:tv_quendle_rooms:`. */
export const BRANDS: readonly string[] = [
  'Tavrick',
  'Quendle',
  'Plosket',
  'Yarnel',
  'Wirrel',
  'Quendle Rooms',
  'Quendle Calls',
  'Quendle Files',
  'Quendle People',
];
