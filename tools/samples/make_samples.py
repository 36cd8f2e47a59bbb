"""Makes the files that cleaning is tried on, with programs that people use.

Whatever a file tells beside its content holds the word "Tattle"; what it shows holds "Shown". Needs Debian's ffmpeg,
libimage-exiftool-perl, imagemagick, gifsicle, webp, libreoffice, python3-uno.
"""

import shutil
import subprocess
import tempfile
from pathlib import Path

HERE = Path(__file__).resolve().parent
TARGET = HERE.parents[1] / "app/src/files/cleaning/samples"
TAGS = ["title", "artist", "comment", "composer", "location"]
TATTLING = [part for tag in TAGS for part in ("-metadata", f"{tag}=Tattle {tag}")]
TONE = ["-f", "lavfi", "-i", "sine=frequency=440:duration=0.3"]
MOVING = ["-f", "lavfi", "-i", "testsrc=size=64x48:rate=10:duration=0.5"]


def run(*command):
    subprocess.run([str(part) for part in command], check=True)


def media(name, *options):
    run("ffmpeg", "-v", "error", "-y", *options, *TATTLING, TARGET / name)


def pictures(work):
    # the left half is red, the right half blue; the camera was held upright
    run("convert", "-size", "30x40", "xc:red", "xc:blue", "+append", "-quality", "90", TARGET / "photo.jpg")
    tell = ["-Artist=Tattle", "-Comment=Tattle", "-XMP:Creator=Tattle", "-Model=Tattle"]
    place = ["-GPSLatitude=53.5", "-GPSLatitudeRef=N", "-GPSLongitude=10", "-GPSLongitudeRef=E"]
    run("exiftool", "-q", "-overwrite_original", "-n", "-Orientation=6", *tell, *place, TARGET / "photo.jpg")
    run("convert", "-size", "60x40", "gradient:red-blue", "-set", "comment", "Tattle", TARGET / "picture.png")
    run("exiftool", "-q", "-overwrite_original", *tell, TARGET / "picture.png")
    run("ffmpeg", "-v", "error", "-y", *MOVING, "-plays", "0", "-f", "apng", TARGET / "moving.png")
    run("exiftool", "-q", "-overwrite_original", *tell, TARGET / "moving.png")
    run("ffmpeg", "-v", "error", "-y", *MOVING, TARGET / "moving.gif")
    run("gifsicle", "-b", "-c", "Tattle", "--loopcount=forever", TARGET / "moving.gif")
    run("exiftool", "-q", "-overwrite_original", "-XMP:Creator=Tattle", TARGET / "moving.gif")
    run("ffmpeg", "-v", "error", "-y", *MOVING, "-loop", "0", TARGET / "moving.webp")
    run("exiftool", "-q", "-overwrite_original", "-XMP:Creator=Tattle", "-Artist=Tattle", TARGET / "moving.webp")
    run("convert", "-size", "60x40", "gradient:red-blue", work / "plain.webp")
    # any text that holds the word will do
    run("webpmux", "-set", "xmp", HERE / "make_samples.py", work / "plain.webp", "-o", TARGET / "picture.webp")


def sounds_and_films():
    media("sound.wav", *TONE, "-ar", "8000")
    media("sound.mp3", *TONE)
    media("sound.flac", *TONE, "-ar", "8000")
    media("sound.ogg", *TONE, "-c:a", "libvorbis")
    media("sound.opus.ogg", *TONE, "-c:a", "libopus")
    media("film.mp4", *MOVING, *TONE, "-pix_fmt", "yuv420p", "-movflags", "use_metadata_tags")
    media("film.mov", *MOVING, "-pix_fmt", "yuv420p")
    run("exiftool", "-q", "-overwrite_original", "-Rotation=90", TARGET / "film.mov")
    media("film.webm", *MOVING, "-i", TARGET / "sound.ogg", "-c:v", "libvpx", "-c:a", "copy")
    media("film.mkv", *MOVING, "-i", TARGET / "sound.flac", "-c:v", "libx264", "-c:a", "copy")


with tempfile.TemporaryDirectory() as folder:
    shutil.rmtree(TARGET, ignore_errors=True)
    TARGET.mkdir()
    pictures(Path(folder))
    sounds_and_films()
    run("/usr/bin/python3", HERE / "office_samples.py", TARGET, TARGET / "photo.jpg")
