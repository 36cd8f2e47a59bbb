/**
 * 2,048 common words, one a line. Passwords of meeting codes and safety words depend on their order, so the list must never
 * change.
 */
export const PASSWORD_WORD_LIST = `
abacus above absorb abundant academy accent access account achieve acorn acquire acronym across action active address
adhesive adjust admire admit adopt adore advance aerobics aerosol again agency agenda agent agree airline airport
airship album alert algebra alive allow almost alphabet already altitude always amateur amazing amber ambition amount
anagram ancestor anchor angle animal ankle announce annual another answer anteater antelope antenna antique antonym
anything apart apology appear appetite applause apply approach approval apricot apron aqua aquarium archery arctic
arena argument armchair aroma arrange arrival article artist asleep aspect assemble asset assign assist asteroid
athlete atlas atrium attend attic attract audience audio aura author autumn avenue average aviation aviator avocado
await awake aware awesome awhile backbone backdrop backhand backpack backup backyard badge bagel baggage bakery
balance balcony ballad ballet balloon ballpark ballroom bamboo banana bandage bandana banjo banner barber barnyard
barrier baseball basement basic basil basket bathrobe bathroom bathtub baton beak bedroom bedtime beehive beetle
before begin bench benefit better between beverage beyond bicycle big billion binary binder bingo biology biplane
birch birdbath birdcage birdseed birthday biscuit bison blanket blazer bleacher blend blink blissful blizzard blog
blossom blouse bluebird boat bobcat bonfire bonnet bonus bookcase bookend bookmark bookshop bookworm borrow bottle
bounce bowling boxing bracelet bracket brain branch brand brave breath breeze brick bridge bright brisk broaden
broccoli bronze brook broom broth brownie browser brunch brush bubbly bucket buckle budget bugle builder bulb bullfrog
bumpy bundle bungalow bunny bunting burrito business busy button buzz cabaret cabbage cabin cabinet cable cactus camel
camera campfire campsite campus canal canary cancel candle candy canoe canteen canyon capable capacity capsule caramel
caravan carbon card cardigan carefree careful cargo carnival carpet carriage carry carton cartoon cashew castanet
catch category cause cautious cavern cedar celery cello cement century ceramic ceremony certain champion chance change
channel chapter charcoal chariot charming chart checkers checkout cheerful cheese chemist cherry chess chestnut
chimney chin chipmunk chisel choice chowder chrome chuckle cinema cinnamon circle circuit circus citrus clamp classic
clay clearing clerk clever cliff climber clinic closet cloudy clover clown club cluster coastal cobbler cobweb coconut
code coffee collect college combine comeback comedy comet comfort comfy common commute compact company compare compass
compete complex composer compost compound computer concept concern concert concrete conduct confetti confirm conifer
connect consider console consume contact contain content continue contrast control convert convince cook cookbook
copilot copy cordless corner cornmeal correct corridor cost costume cottage couch counter coupon courage cover crafty
crate crawl crayon creamy creative credit crew cricket crimson crooked crossing crowded crown crunchy crust crystal
cucumber cup cupboard cupcake curious curly cursor curtain curved cushion custard customer cute cutlery cycle cypress
dabble daffodil dairy daisy dancer data database day daybreak daydream daylight daytime dazzling decade decide decimal
decision deck declare decoder decorate dedicate deepen define degree delegate delete delight deliver delta deluxe
demand denim density dentist deposit depth describe deserve designer desktop destiny detail detect detour develop
diagram dial diameter diamond dice digital dignity diligent dimple dinner director discover disguise dish display
distance divide doctor document dog dollar dolphin domain donate donkey doodle doorbell doorknob doormat doorstep
doorway dormouse dotted double dove down downhill download downpour downtown dragon drama drawing dreamy dressing
dribble drift driver driveway drizzle drop drum duet dumpling durable dusk duster dustpan duty dwelling eagle eardrum
earnest earnings earphone earring earth easel eclipse edge editor educate eggplant elastic elbow electron element
elephant elevator eleven email emerald emotion emphasis employ empty enable encore endless energy engineer enigma
enjoy enlarge enormous enrich entire entry entryway envelope envision epilogue episode equal equator equip erase
errand error estimate evaluate evening event everyone evolve exam examine example exceed exchange excite exclaim
excuse exercise exhibit exist expand expect expert explain explore export express extend extra extreme eyebrow eyelash
eyelid eyesight fable fabric fabulous fact factory factual faded faithful falcon familiar family famous fancy faraway
farewell farmer farmland farmyard fashion fasten faucet fearless feast feather feature feedback feeling fence festive
fiction fiddle field fifty film filter finance finch finish firefly fireside firewood firework first fish fishbowl
five flamingo flapjack flatten flawless fleece fleet flexible flicker flight flip florist flourish fluffy flutter
focus foghorn folded foliage follow foot football foothill footnote footpath footstep forecast forehead forest forever
forget fork format formula fortune forty forum fossil fountain fox foxglove fraction fragrant frame freckle free
freeway freezer freight frequent fresh fridge friend frog front frosty frozen fudge fuel fumble function funnel future
fuzzy gain gala galaxy gallery gallop garage garden garlic gateway gather gazelle gear gearbox gemstone generous
gentle genuine geology geometry gesture gifted gigabyte gigantic giggle gimmick ginger giraffe glacier glass glaze
gleam glider glimpse glitter globe glorious glossy glue goalie goat goggles golden goldfish golf gondola graceful
gracious graduate grammar grand granite granola grape graphite grass grateful gravel gravity greenery greeting grid
grocery groovy group grove growth guess guidance guitar gutter gym gymnast habit habitat haircut halfway hammer
hammock hamster hand handbag handball handbook handheld handle handmade handrail hangout happy hardware hardwood
harmony harp harvest hat haven hawk hazel hazelnut headband headgear headline headset healthy heater heavy hedge
hedgehog helpful hesitate hexagon hidden hideout highland highway hiker hill hillside hilltop hippo history hive hobby
hockey home homemade hometown homework honesty honey honeybee hopeful horizon hotel house however human humble humid
hundred hurry hydrant hydrogen iceberg icing icon ideal identity image imagine imitate impact imprint improve inbox
include income increase indigo indoor industry infinite informal input inside inspect inspire install instant instead
instinct interact interest interior internet interval inventor invest invite iris island jacket jade jar jasmine jazz
jelly jersey jigsaw jingle jogger join joke jolly journal journey joyful joystick jubilant jubilee juggler juice
jukebox jumbo jumper juniper kangaroo karate kayak keen keepsake kennel kettle keyboard keyhole keynote keystone
keyword kickoff kilowatt kimono kind kindling kitchen kite kitten kiwi knuckle koala label ladle ladybug lagoon
lamppost landing landmark language lantern laptop large laser lasting latest laugh laughter launch lavender layout
leaflet leafy league leap leapfrog learn leather lecture legend lemon lemonade length lens lentil leopard let lettuce
level library lifeboat lifeline lifespan lifetime lighten lilac lily lime limit linen lineup liquid list little lively
lizard loaf lobby lobster locate locker locket lofty logbook logical login look lookout loudness lounge loyal lucky
luggage lullaby lunar lunch lunchbox luxury lyrics macaroni machine magazine magenta magnetic magnify magnolia mailbox
mainland maintain makeup mammoth manager mandarin mango mangrove manual maple maracas marathon marble margin marigold
marina marker market mascot massive match matchbox matrix mattress maximum maybe mayo meadow mealtime measure meatball
meatloaf mechanic media medicine meeting melody melt memory menu merchant merge merit mermaid message method metro
microbe midday middle midnight midpoint mighty migrate million mimic mingle mini minimum minivan minus minute mirror
mistake misty mitten mix mixture mobile model modem modern modest moisture molehill moment momentum monitor monogram
monorail month monument mood moonbeam mosaic mossy motivate motor motto mountain mouse movie mudguard muffin mulberry
multiply munch murmur museum mushroom musical musician mystery myth name napkin narrate natural navigate near nearby
nebula necklace nectar neon nestle network never next nibble nickname nimble nine nobody nominate noodle normal north
notable notebook notepad nothing notice nourish novel nudge nugget number nursery nurture nutmeg nutshell nuzzle oasis
oatmeal object observe obstacle obvious occupy ocean octopus offer officer often olive onion online opening operate
opinion opposite optician optimist option orange orbit orchard orchid orderly ordinary oregano orient origami origin
ornament ostrich other outback outburst outcome outdoor outfield outfit outgoing outing outlet outline outlook outpost
output outside oval oven overalls overcast overcome overhead overlap overlook overpass oversee overtake overview owl
oyster pace packet paddock padlock painter pancake panel panorama panther pantry paper paprika paradox parcel parking
parrot parsley particle passage passport password pasta pastel pastry path pathway patio pattern pavement pavilion
payday payment peach peacock peanut pebble pecan pedestal pedigree pelican pencil pendant pendulum penguin penny
percent perfect perform perfume perhaps personal phone photo phrase piano pick pickle pickup picnic pigeon piglet
pigtail pillow pilot pine pioneer pipeline pixel pizza plaid planet plank plankton plant plasma plastic plateau
platform platinum playback playful playmate playpen playroom plaza pleasure plenty pliers plumber plural plush plywood
poem poet point poise polish pollen polo ponder pony ponytail poodle pop popcorn popular populate porch porridge
portal porthole portion portrait position positive postage postcard postpone potato pothole pottery poultry pounce
powerful precise predict prefer premium prepare preserve press pretend pretty pretzel prevent price primary primrose
printer priority prism pristine privacy proceed process producer product profile project promise promote prompt proof
property propose prosper protect protein prove proverb provide public publish pudding puddle pulse puma pumpkin
punctual pupil puppy purchase pure purple pursue pursuit puzzled pyramid quadrant quail qualify quality quantity
quantum quartet question quicken quilt quiz quote rabbit radar radiant radiator radio radish raffle raft railing
railroad railway rainbow raincoat raindrop rainfall rainy raisin rake ramble ramp ranch random rapid rather rattle
reading readout receiver recite recline recorder recover recycle reduce redwood refill reflect refresh regional
register rehearse reindeer reinvent relax release reliable remedy remember remote remove renewal repair repeat replace
reply reporter request rescue resemble resolve resource respect respond restful restore result rethink retrieve return
reveal revisit revival reward rewind rewrite rhubarb ribbon rich riddle ride rinse ripple river rivet roadside robin
robust rocky rodeo rooftop roommate rosebud rosemary rosy rotate round roundup routine rowboat ruby rugby rugged ruler
running runway rural rustic saddle safety sailboat salad salmon salsa salty sample sandbox sandwich sandy sapling
satchel satisfy saucepan saucer save sawdust scanner scarf scarlet scatter scenic scholar school science scoop scooter
scope score scramble scrape scratch screen scribble scroll scrub seafood search seashell seashore seaside season seat
seaweed second secure seedling seesaw select self senior sensible sentence serene serious sesame session seven several
shadow shaggy shampoo shape share sharpen shawl sheet shelf shelter shift shimmer shingle shiny ship shipmate shipyard
shirt shoelace shopper shortcut shorten shorts shoulder shovel show showroom shrub shuffle shutter shuttle sidecar
sidewalk signal signpost silence silkworm silky silver similar simplify sincere singer sixty skating sketch skiing
skill skillet skyline sled slender slice slipper sloth slumber small smile smoothie snail snappy snapshot sneeze
snooker snore snowball snowshoe snowy soapsuds soccer sociable sock socket sofa softball softness software soil solar
solid solstice solution solve song sound south soybean space spaniel spark sparkle sparrow speaker special species
specify speedy spelling spend spicy spinach spiral splash splendid splinter sponge spoon sport spotted spray spread
spring sprinkle sprint sprocket sprout square squirrel stack stadium stage stairway stamp stand standard stapler
starfish starling start startle station statue status steady steam stereo sticker stitch stone stop stove strange
strategy stream street strength stretch string striped stroll student studio sturdy stylish subject subtitle subtract
suburb subway succeed suggest suitable suitcase summer summit sunbeam sundial sunlight sunrise sunset sunshine superb
supply support suppose surface surprise survive suspense swan sweater sweep sweeten swift swim swirl syllable symphony
syrup system tablet tackle taco tailor tailwind takeoff talented tame tap task tasty taxi teacher teacup teammate
teamwork teapot teaspoon telegram teller template tempo tennis tent terminal terrace terrific textbook thank theme
theory thermal thermos thicket thimble think thirty thorn thousand thread thrifty thrill thrive thunder ticket tiger
timeline timely timer timid tingle tinsel tiny tiptoe tissue toaster today toffee tofu token tolerate toll tomato
tomorrow tonight toolbox tooth topping tortilla tortoise toucan tourism tourist toward tower toy tracker tractor trade
traffic trailer trainer transfer transit trapdoor travel treasure tree treetop trendy trial triangle tricky tricycle
trilogy trimming trip triple triumph trombone trophy tropics trousers trout truck trumpet tuck tugboat tulip tumbler
tune tunnel turkey turnip turtle tutor tutorial twelve twenty twice twig twilight twinkle twirl twist typical umbrella
uncover unfold unicorn unison universe unlock unpack unplug untangle unusual unveil unwrap upbeat update upgrade
uphill upload upright upside upstairs useful usual vacation valley valuable valve van vanilla variety various varnish
vehicle velvety venture version vertical vessel vibrant video view vigorous village vinegar vineyard violet violin
visible visitor vitamin vivid voice volcano volume voyage waffle wage walkway wallet walnut walrus waltz wardrobe warm
warning washer watch watchdog water waterway wavy wealth weaver webcam website weekday weekend welcome welder west
wetland whisper whistle width wildcat wildlife willing willow winch windmill window windy wing wipe wireless wisdom
wise wishbone without witty wobbly wombat woodland woodshed woodwork wool word workbook worker workload workout
workshop yarn yearly yummy zeal zebra zero zest zigzag zipper zone zoology zoom
`
  .trim()
  .replaceAll(' ', '\n');

/**
 * For looking up typed words, which must match exactly and in lower case. A set keeps the order of
 * insertion, so spreading it gives the words in the order of the list, and `generatePasswordWords`
 * relies on this when it picks by place: 0 is "abacus", 2047 is "zoom". A repeated word would make
 * the set shorter than 2048. The 65536 values of two random bytes would then no longer divide
 * evenly, where now each word has exactly 32 of them. The trim above matters too: without it, an
 * empty string would count as a word.
 */
export const PASSWORD_WORDS: ReadonlySet<string> = new Set(PASSWORD_WORD_LIST.split('\n'));
